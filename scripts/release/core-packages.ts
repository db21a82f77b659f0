import { existsSync, readFileSync } from "node:fs";
import path from "node:path";

const root = path.resolve(import.meta.dirname, "../..");

/** The folders of all packages that the core loads. Those of the page are part of its bundle. */
export function packagesOf(files: string[]): Set<string> {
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
    const imports = text.matchAll(
      /^(?:import|export) (?!type\b)[^"]*?"([^."][^"]*)"|\b(?:import|require)\("([^."][^"]*)"\)/gm,
    );
    for (const [, loaded, loadedLater] of imports) {
      const [scope = "", rest = ""] = (loaded ?? loadedLater ?? "").split("/");
      if (!scope.startsWith("node:")) add(scope.startsWith("@") ? `${scope}/${rest}` : scope, root);
    }
  }
  return folders;
}

/** Finds a package like Node.js, in the nearest folder of packages. Returns null for one of another system. */
function findPackage(packageName: string, from: string): string | null {
  for (let folder = from; folder.startsWith(root); folder = path.dirname(folder)) {
    const found = path.join(folder, "node_modules", packageName);
    if (existsSync(path.join(found, "package.json"))) return found;
  }
  return null;
}
