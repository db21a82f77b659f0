import fs from "node:fs";
import path from "node:path";
import type { StoredData } from "../../bridge/records/stored-data.ts";
import { installation } from "../../desktop/installation.ts";
import { JsonStore, type JsonStoreOptions } from "./json-store.ts";
import { recordDecision } from "./logs.ts";
import { developmentVariable, USER_DATA_DIR } from "./places.ts";
import { inTemporaryDirectory, makePrivateDirectory } from "./private-files.ts";

export interface StoreDirCandidate {
  dir: string;
  source: "portable" | "userdata-fallback" | "temp-fallback" | "dev-override" | "dev-userdata";
}

/** The possible data directories, the preferred one first. */
export function listStoreDirCandidates(): [StoreDirCandidate, ...StoreDirCandidate[]] {
  if (!installation.isInstalled) {
    const source = developmentVariable("ZYRAVIK_DEV_STORE_DIR") ? "dev-override" : "dev-userdata";
    return [{ dir: USER_DATA_DIR, source }];
  }
  return [
    { dir: path.join(path.dirname(installation.executablePath), "data"), source: "portable" },
    { dir: path.join(USER_DATA_DIR, "data"), source: "userdata-fallback" },
    { dir: path.join(inTemporaryDirectory("Zyravik"), "data"), source: "temp-fallback" },
  ];
}

let confirmed: StoreDirCandidate | undefined;

/** Sets the data directory for the lifetime of the process. Only the first call has an effect. */
export function confirmStoreDir(candidate: StoreDirCandidate): void {
  if (confirmed) return;
  confirmed = candidate;
  recordDecision(candidate);
}

const getStoreDirDecision = (): StoreDirCandidate => confirmed ?? listStoreDirCandidates()[0];

/** The directory that contains all persistent data of the core. */
export const getStoreDir = (): string => getStoreDirDecision().dir;

/** Creates the data directory in the first candidate location that is writable, and returns its path. */
export function prepareStoreDir(): string {
  if (!confirmed) confirmStoreDir(findUsableCandidate());
  return createDirectory(getStoreDirDecision());
}

/**
 * Creates the JSON store with that name in the data directory. A problem with one store's file never moves the other
 * stores to another directory.
 */
export function createNamedStore(name: StoredData, options?: JsonStoreOptions): JsonStore {
  const onChange = () => {
    for (const listener of changeListeners) listener(name);
  };
  return new JsonStore(() => pathOfStored(name), { ...options, onChange });
}

export const pathOfStored = (name: StoredData): string => path.join(prepareStoreDir(), `${name}.json`);

const changeListeners = new Set<(name: StoredData) => void>();

/** Calls the listener after each change of a named store. */
export function onStoredChange(listener: (name: StoredData) => void): void {
  changeListeners.add(listener);
}

function findUsableCandidate(): StoreDirCandidate {
  let failure: unknown;
  for (const candidate of listStoreDirCandidates()) {
    try {
      assertWritable(createDirectory(candidate));
      return candidate;
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

function createDirectory({ dir, source }: StoreDirCandidate): string {
  if (source === "temp-fallback") {
    makePrivateDirectory(path.dirname(dir));
    makePrivateDirectory(dir);
  } else {
    fs.mkdirSync(dir, { recursive: true, mode: 0o700 });
  }
  return dir;
}

const WRITE_PROBE_TAG = "zyravik-store-dir-probe-v1";

/** Creates a test file, because permission bits do not reveal read-only disks and access control lists. */
function assertWritable(dir: string) {
  const probe = path.join(dir, `${WRITE_PROBE_TAG}-${process.pid}-${Date.now()}`);
  try {
    fs.writeFileSync(probe, "", { flag: "wx" });
  } finally {
    fs.rmSync(probe, { force: true });
  }
}

export function probeWritableDir(dir: string): boolean {
  try {
    fs.mkdirSync(dir, { recursive: true });
    assertWritable(dir);
    return true;
  } catch {
    return false;
  }
}
