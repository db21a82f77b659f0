import { mkdir, open, readdir, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

const ABANDONED_AFTER_MS = 60_000;
const HELD_OPEN_CODES = new Set(["EPERM", "EACCES", "EBUSY"]);
const RENAME_ATTEMPTS = 20;

/**
 * Replaces a file atomically: even after a crash or a power failure, it contains either the complete old or the
 * complete new content. By default, only this user can read the new file. `prepare` gets it before it has its name.
 */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  mode = 0o600,
  prepare: (temporary: string) => Promise<void> = async () => {},
): Promise<void> {
  const temporary = `${path}.${process.pid}.${crypto.randomUUID()}.tmp`;
  await mkdir(dirname(path), { recursive: true });
  try {
    const file = await open(temporary, "wx", mode);
    try {
      await file.writeFile(content);
      await file.sync();
    } finally {
      await file.close();
    }
    await prepare(temporary);
    await moveOver(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {}); // the original error is more important
    throw Object.assign(error as Error, { path }); // the user does not know the temporary file
  }
  await syncDirectory(dirname(path));
}

/**
 * Renames a file over another one. Retries, because on Windows a virus scanner or an indexer may briefly keep the old
 * file open.
 */
export async function moveOver(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to);
    } catch (error) {
      const mayPass = process.platform === "win32" && HELD_OPEN_CODES.has((error as NodeJS.ErrnoException).code ?? "");
      if (!mayPass || attempt === RENAME_ATTEMPTS) throw error;
      await sleep(50);
    }
  }
}

/**
 * Writes the directory to disk, so that the rename survives a power failure. Not every system supports this; a failure
 * is ignored, because the file's content has already been written.
 */
async function syncDirectory(directory: string): Promise<void> {
  if (process.platform === "win32") return;
  const handle = await open(directory, "r").catch(() => undefined);
  await handle?.sync().catch(() => {});
  await handle?.close();
}

/** Removes temporary files that were left beside a file by processes that were killed while they wrote it. */
export async function removeAbandonedWrites(path: string): Promise<void> {
  const directory = dirname(path);
  for (const name of await readdir(directory).catch(() => [])) {
    if (!name.startsWith(`${basename(path)}.`) || !name.endsWith(".tmp")) continue;
    const abandoned = join(directory, name);
    const isOld = await stat(abandoned).then(
      ({ mtimeMs }) => Date.now() - mtimeMs > ABANDONED_AFTER_MS,
      () => false,
    );
    if (isOld) await rm(abandoned, { force: true }).catch(() => {}); // the next start tries again
  }
}
