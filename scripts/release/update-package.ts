import { createWriteStream } from "node:fs";
import { readdir, readFile, stat } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { createZipArchive, ZipEntry } from "node:zlib";
import { APPLICATION, SECURITY_FILES } from "../../main/update/program-layout.ts";

/** The name of a file of `resources/security` inside an update package. */
export const securityEntry = (file: keyof typeof SECURITY_FILES): string =>
  `${APPLICATION}/resources/security/${SECURITY_FILES[file]}`;

/** Packs the files of an installation as the installer expects them: without a folder around them. */
export async function writeUpdatePackage(installDir: string, zipPath: string, method: "deflate" | "store") {
  async function* entries() {
    for (const name of await readdir(installDir, { recursive: true })) {
      const file = path.join(installDir, name);
      const stats = await stat(file);
      if (!stats.isFile()) continue;
      yield ZipEntry.create(name.replaceAll(path.sep, "/"), await readFile(file), { mode: stats.mode & 0o777, method });
    }
  }
  await pipeline(createZipArchive(entries()), createWriteStream(zipPath));
}
