import { execFileSync } from "node:child_process";
import { chmodSync, cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { glob } from "node:fs/promises";
import path from "node:path";

/**
 * Makes what a user installs: one folder that can lie anywhere, with the program to start, the application and the
 * Node.js that runs it, for the system on which this runs. It is packed into one file.
 */
const root = path.dirname(import.meta.dirname);
const { version, name } = JSON.parse(readFileSync(path.join(root, "package.json"), "utf8"));
const packageName = `${name}-${version}-${process.platform}-${process.arch}`;
const target = path.resolve(process.argv[2] ?? path.join(root, "dist", "package"));
const program = path.join(target, packageName);
const application = path.join(program, "app");

const CORE_FOLDERS = ["main", "bridge", "desktop"];
const sources = (await Array.fromAsync(glob(`{${CORE_FOLDERS}}/**/*.{ts,js}`, { cwd: root }))).filter(
  (file) => !file.endsWith(".test.ts"),
);

rmSync(program, { recursive: true, force: true });
mkdirSync(application, { recursive: true });
for (const item of [...sources, "dist/renderer", "resources"])
  copy(path.join(root, item), path.join(application, item));
for (const folder of packagesOf(sources)) copy(folder, path.join(application, path.relative(root, folder)));
writeFileSync(path.join(application, "package.json"), JSON.stringify({ name, version, type: "module" }));

const runtime = process.platform === "win32" ? "node.exe" : "node";
copy(process.execPath, path.join(application, runtime));
writeStarter();
execFileSync("tar", ["-czf", `${packageName}.tar.gz`, packageName], { cwd: target });
console.log(path.join(target, `${packageName}.tar.gz`));

function copy(from: string, to: string) {
  cpSync(from, to, { recursive: true, dereference: true });
}

/** The folders of all packages that the core loads. Those of the page are part of its bundle. */
function packagesOf(files: string[]): Set<string> {
  const folders = new Set<string>();
  const add = (packageName: string, from: string) => {
    const folder = findPackage(packageName, from);
    if (!folder || folders.has(folder)) return;
    folders.add(folder);
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(path.join(folder, "package.json"), "utf8"));
    for (const dependency of Object.keys({ ...dependencies, ...optionalDependencies })) add(dependency, folder);
  };
  for (const file of files) {
    const text = readFileSync(path.join(root, file), "utf8");
    const imports = text.matchAll(/^(?:import|export) (?!type\b)[^"]*?"([^."][^"]*)"|\bimport\("([^."][^"]*)"\)/gm);
    for (const [, loaded, loadedLater] of imports) {
      const [scope = "", rest = ""] = (loaded ?? loadedLater ?? "").split("/");
      if (!scope.startsWith("node:")) add(scope.startsWith("@") ? `${scope}/${rest}` : scope, root);
    }
  }
  return folders;
}

/** As Node.js looks for it: in the nearest folder of packages. Those for other systems are not installed. */
function findPackage(packageName: string, from: string): string | null {
  for (let folder = from; folder.startsWith(root); folder = path.dirname(folder)) {
    const found = path.join(folder, "node_modules", packageName);
    if (existsSync(path.join(found, "package.json"))) return found;
  }
  return null;
}

function writeStarter() {
  if (process.platform === "win32") {
    const line = `@start "" /b "%~dp0app\\${runtime}" "%~dp0app\\main\\app\\launch.js" %*\r\n`;
    writeFileSync(path.join(program, "Zyravik.cmd"), line);
    return;
  }
  const starter = path.join(program, "zyravik");
  writeFileSync(
    starter,
    `#!/bin/sh
folder=$(dirname "$(readlink -f "$0")")
exec "$folder/app/${runtime}" "$folder/app/main/app/launch.js" "$@"
`,
  );
  chmodSync(starter, 0o755);
}
