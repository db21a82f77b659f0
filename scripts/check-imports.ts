import { readFileSync } from "node:fs";
import { glob } from "node:fs/promises";
import path from "node:path";

/** Which folders the files of a folder may use. Core and page meet in the bridge and nowhere else. */
const MAY_USE: Record<string, string[]> = {
  bridge: ["bridge"],
  desktop: ["desktop"],
  main: ["main", "bridge", "desktop"],
  renderer: ["renderer", "bridge"],
};

/**
 * The folders of each side from the bottom up. A folder may use those of earlier rows, and not its neighbours in a
 * row. What two folders share belongs below both.
 */
const LAYERS: Record<string, string[][]> = {
  main: [
    ["utils"],
    ["ipc"],
    ["windows"],
    ["store"],
    ["ssh"],
    ["sftp", "network", "rdp", "update"],
    ["transfers", "documents", "monitor"],
    ["app"],
  ],
  renderer: [
    ["styles", "texts"],
    ["state"],
    ["kit"],
    ["sessions"],
    ["terminal"],
    ["remote-fs", "network", "updates", "command-bar", "quick-commands", "tunnels"],
    ["documents", "transfers", "monitor"],
    ["files"],
    ["tab-transfer"],
    ["tabs"],
    ["connections"],
    ["welcome", "backup"],
    ["settings"],
    ["chrome"],
    ["shell"],
    ["gallery"],
  ],
};

/** Packages that only these folders may import. */
const PACKAGE_RULES = [
  { package: "devtools-protocol", folders: ["desktop"], reason: "only the desktop layer knows the browser" },
  { package: "playwright-core", folders: [], reason: "only tests drive a browser from outside" },
];

interface Import {
  target: string;
  isTypeOnly: boolean;
}

const root = path.dirname(import.meta.dirname);
const files = await Array.fromAsync(glob(`{${Object.keys(MAY_USE)}}/**/*.{ts,tsx}`, { cwd: root }));
const sources = new Map(files.filter((file) => !/\.test\.tsx?$/.test(file)).map((file) => [file, importsOf(file)]));

function importsOf(file: string): Import[] {
  const text = readFileSync(path.join(root, file), "utf8");
  const statements = text.matchAll(
    /^\s*(?:import|export)\s+(?:([^"';]*?)\s+from\s+)?"([^"]+)"|\bimport\("([^"]+)"\)/gm,
  );
  return Array.from(statements, ([, names = "", target = "", loaded = ""]) => ({
    target: resolve(file, target || loaded),
    isTypeOnly: /^type\b/.test(names) || /^\{(\s*type\s+[^,]+,?)+\s*\}$/.test(names),
  }));
}

function resolve(file: string, target: string) {
  return target.startsWith(".") ? path.join(path.dirname(file), target) : target;
}

/** Why a file may not use another one of its own side. The entry file at the top of a side may use all of it. */
function layerProblem(file: string, target: string): string | null {
  const [side = "", folder = "", ...below] = file.split(path.sep);
  const [targetSide, targetFolder = ""] = target.split(path.sep);
  const layers = LAYERS[side];
  if (!layers || side !== targetSide || folder === targetFolder || below.length === 0) return null;
  const layerOf = (name: string) => layers.findIndex((layer) => layer.includes(name));
  const unknown = [folder, targetFolder].find((name) => layerOf(name) < 0);
  if (unknown) return `${side}/${unknown} has no place in LAYERS of scripts/check-imports.ts`;
  if (layerOf(targetFolder) < layerOf(folder)) return null;
  return `${side}/${targetFolder} does not lie below ${side}/${folder}`;
}

const problems: string[] = [];
for (const [file, imports] of sources) {
  const folder = file.split(path.sep)[0] ?? "";
  for (const { target, isTypeOnly } of imports) {
    // The port between a page and the desktop has one declaration.
    if (isTypeOnly && target === path.join("desktop", "types.ts") && folder === "bridge") continue;
    const targetFolder = target.split(path.sep)[0] ?? "";
    if (targetFolder in MAY_USE && !MAY_USE[folder]?.includes(targetFolder)) {
      problems.push(`${file} uses ${target}: ${folder} may use only ${MAY_USE[folder]?.join(", ")}`);
    }
    if (folder === "main" && targetFolder === "desktop" && target.split(path.sep).length > 2) {
      problems.push(`${file} uses ${target}: main may use only the files at the top of desktop`);
    }
    const againstOrder = layerProblem(file, target);
    if (againstOrder) problems.push(`${file} uses ${target}: ${againstOrder}`);
    const rule = PACKAGE_RULES.find((candidate) => target.split("/")[0] === candidate.package);
    if (rule && !rule.folders.includes(folder)) problems.push(`${file} uses ${target}: ${rule.reason}`);
  }
}

/** The way by which a page would load the schemas with the code that it runs. */
function wayToSchemas(file: string, seen = new Set<string>()): string[] | null {
  if (seen.has(file)) return null;
  seen.add(file);
  for (const { target, isTypeOnly } of sources.get(file) ?? []) {
    if (isTypeOnly) continue;
    if (target === "zod") return [file, "zod"];
    const rest = wayToSchemas(target, seen);
    if (rest) return [file, ...rest];
  }
  return null;
}
for (const file of sources.keys()) {
  const way = file.startsWith("renderer") ? wayToSchemas(file) : null;
  if (way && way.findLastIndex((step) => step.startsWith("renderer")) === 0) {
    problems.push(`${way.join(" → ")}: the page takes only types from files that load schemas`);
  }
}

for (const problem of problems) console.error(problem);
if (problems.length > 0) process.exitCode = 1;
