import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { type ZipEntry, ZipFile } from "node:zlib";
import { messageOf } from "../../utils/logs.ts";
import { ENTRY, RUNTIME, STARTER } from "../program-layout.ts";

/** Unpacks an update package. The windows choose their explanation of a failure by the text of the error. */
export async function extractPackage(packagePath: string, extractDir: string): Promise<void> {
  let archive: ZipFile | undefined;
  try {
    archive = await ZipFile.open(packagePath);
    for (const entry of archive.valuesSync()) await extractEntry(entry, extractDir);
  } catch (cause) {
    // An error of the file system does not mean that the package is invalid.
    if ((cause as NodeJS.ErrnoException).syscall) throw cause;
    throw new Error(`Invalid package: ${messageOf(cause)}`, { cause });
  } finally {
    await archive?.close();
  }
  if (![STARTER, RUNTIME, ENTRY].every((name) => existsSync(path.join(extractDir, name)))) {
    throw new Error("The package does not contain Zyravik.exe");
  }
}

async function extractEntry(entry: ZipEntry, extractDir: string): Promise<void> {
  const target = path.resolve(extractDir, entry.name);
  // Symbolic links are rejected, because a later entry could be written through one to any place.
  if (entry.isSymlink || !(target + path.sep).startsWith(extractDir + path.sep)) {
    throw new Error(`unsafe path ${entry.name}`);
  }
  await mkdir(entry.isDirectory ? target : path.dirname(target), { recursive: true });
  if (entry.isFile) await writeFile(target, entry.contentIterator(), { mode: entry.mode & 0o111 ? 0o755 : 0o644 });
}
