import { constants, copyFileSync, existsSync, renameSync } from "node:fs";
import { parse } from "node:path";

/** A configuration file that could not be used as it was, and the name under which its old content is kept. */
export interface FileSetAside {
  path: string;
  keptAs: string;
  /** "damaged" if the whole file was unusable, "before-repair" if only a part of it was. */
  occasion: "damaged" | "before-repair";
}

type Occasion = FileSetAside["occasion"] | "replaced";

type Listener = (file: FileSetAside) => void;
const listeners = new Set<Listener>();
let unheard: FileSetAside[] = [];

/**
 * Calls the listener for every file that is set aside, including those from before the first listener was registered.
 * Each file is reported once.
 */
export function onFileSetAside(listener: Listener): () => void {
  listeners.add(listener);
  const waiting = unheard;
  unheard = [];
  for (const file of waiting) listener(file);
  return () => listeners.delete(listener);
}

/** Renames a damaged file, so that it is not overwritten. */
export function setAside(path: string): void {
  const keptAs = datedName(path, "damaged");
  renameSync(path, keptAs);
  report({ path, keptAs, occasion: "damaged" });
}

/** Copies a file before the next write removes its unusable parts. */
export function keepBeforeRepair(path: string): void {
  report({ path, keptAs: keepCopy(path, "before-repair"), occasion: "before-repair" });
}

/** Copies a file to a name that contains the date and the reason for the copy. */
export function keepCopy(path: string, occasion: Occasion): string {
  const keptAs = datedName(path, occasion);
  copyFileSync(path, keptAs, constants.COPYFILE_EXCL);
  return keptAs;
}

function report(file: FileSetAside): void {
  if (listeners.size === 0) unheard.push(file);
  for (const listener of listeners) listener(file);
}

/** Whether the name is that of a copy that was made here. */
export const isKeptCopy = (name: string): boolean =>
  /^[\w-]+\.(damaged|before-repair|replaced)-\d{4}(-\d\d){2}T(\d\d-?){3}(-\d+)?\.json$/.test(name);

/** "settings.json" becomes "settings.damaged-2026-01-31T08-15-00.json". */
function datedName(path: string, occasion: Occasion): string {
  const { dir, name, ext } = parse(path);
  const date = new Date().toISOString().slice(0, 19).replaceAll(":", "-");
  const stem = `${dir}/${name}.${occasion}-${date}`;
  let candidate = `${stem}${ext}`;
  for (let count = 2; existsSync(candidate); count++) candidate = `${stem}-${count}${ext}`;
  return candidate;
}
