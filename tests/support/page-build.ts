import { createHash } from "node:crypto";
import { existsSync, globSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { deserialize, serialize } from "node:v8";
import type { Rolldown } from "vite";

/** The files of a page, by their path below its origin. */
export type PageFiles = Map<string, string | Uint8Array>;

const root = path.resolve(import.meta.dirname, "../..");
const builds = new Map<string, Promise<PageFiles>>();

/** An HTML file of the repository with all that it loads. Test files share a build until a source changes. */
export function buildPage(htmlFile: string): Promise<PageFiles> {
  const files = builds.get(htmlFile) ?? readOrBuild(htmlFile);
  builds.set(htmlFile, files);
  return files;
}

async function readOrBuild(htmlFile: string): Promise<PageFiles> {
  const folder = path.join(root, ".cache", "test-pages", encodeURIComponent(htmlFile));
  const cached = path.join(folder, fingerprintOfSources());
  if (existsSync(cached)) return deserialize(readFileSync(cached));
  const files = await bundle(htmlFile);
  for (const outdated of globSync("*.build", { cwd: folder })) {
    if (outdated !== path.basename(cached)) rmSync(path.join(folder, outdated), { force: true });
  }
  mkdirSync(folder, { recursive: true });
  writeFileSync(`${cached}.${process.pid}`, serialize(files));
  renameSync(`${cached}.${process.pid}`, cached);
  return files;
}

function fingerprintOfSources(): string {
  const patterns = ["{renderer,bridge,resources}/**/*.*", "scripts/page-plugins.ts", "package-lock.json"];
  const sources = globSync(patterns, { cwd: root, exclude: ["**/*.test.ts"] }).sort();
  const stamps = sources.map((file) => `${file} ${statSync(path.join(root, file)).mtimeMs}`);
  return `${createHash("sha256").update(stamps.join("\n")).digest("hex")}.build`;
}

async function bundle(htmlFile: string): Promise<PageFiles> {
  const [{ build }, { pagePlugins }] = await Promise.all([import("vite"), import("../../scripts/page-plugins.ts")]);
  const { output } = (await build({
    configFile: false,
    logLevel: "error",
    plugins: pagePlugins(),
    worker: { format: "es" },
    build: {
      write: false,
      target: "esnext",
      minify: false,
      assetsInlineLimit: 0,
      rolldownOptions: { input: htmlFile },
    },
  })) as Rolldown.RolldownOutput;
  return new Map(output.map((file) => [file.fileName, file.type === "chunk" ? file.code : file.source]));
}
