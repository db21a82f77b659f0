import { constants, copyFileSync, existsSync, renameSync } from "node:fs";
import { parse } from "node:path";

/** A configuration file that could not be used as it was, and the name under which its old content is kept. */
export interface FileSetAside {
  path: string;
  keptAs: string;
  /** The whole file was of no use, or only a part of it. */
  occasion: "damaged" | "before-repair";
}

type Occasion = FileSetAside["occasion"] | "replaced";

type Listener = (file: FileSetAside) => void;
const listeners = new Set<Listener>();
let unheard: FileSetAside[] = [];

/** Reports every file set aside, also those from before anybody listened. Each is reported once. */
export function onFileSetAside(listener: Listener): () => void {
  listeners.add(listener);
  const waiting = unheard;
  unheard = [];
  for (const file of waiting) listener(file);
  return () => listeners.delete(listener);
}

/** Moves a damaged file out of the way, so that nothing overwrites it. */
export function setAside(path: string): void {
  const keptAs = datedName(path, "damaged");
  renameSync(path, keptAs);
  report({ path, keptAs, occasion: "damaged" });
}

/** Keeps a copy of a file of which the next write will drop something that could not be used. */
export function keepBeforeRepair(path: string): void {
  report({ path, keptAs: keepCopy(path, "before-repair"), occasion: "before-repair" });
}

/** Keeps a copy of a file under a name that tells the date and the occasion. */
export function keepCopy(path: string, occasion: Occasion): string {
  const keptAs = datedName(path, occasion);
  copyFileSync(path, keptAs, constants.COPYFILE_EXCL);
  return keptAs;
}

function report(file: FileSetAside): void {
  if (listeners.size === 0) unheard.push(file);
  for (const listener of listeners) listener(file);
}

/** Whether a file is one that was kept here under a dated name. */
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
