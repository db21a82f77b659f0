import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { readFileSync, writeSync } from "node:fs";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { startSshCore } from "./ssh-core.ts";
import { waitUntil } from "./wait.ts";

/**
 * A core that works on a server's files until it is killed or its link is lost, or that only waits until what others
 * have left there is put right. Its arguments are the data directory, the connection, the directory on the server and
 * which of the two it is to do.
 */
const [, , directory = "", connection = "", root = "", purpose] = process.argv;
const core = await startSshCore({ after: () => {} }, directory);
(await import("../../main/sftp/file-handlers.ts")).registerFileIpcHandlers();
(await import("../../main/documents/document-handlers.ts")).registerDocumentIpcHandlers();
(await import("../../main/transfers/transfer-handlers.ts")).registerTransferIpcHandlers();
const page = core.openPage({ after: () => {} });
const { id } = await page.connect(JSON.parse(connection) as ConnectionConfig);
const { sftp } = page.zyravik;

if (purpose === "settle") {
  const listHidden = () => spawnSync("find", [`${root}/..`, "-name", ".zyravik-*"], { encoding: "utf8" }).stdout;
  await waitUntil(() => listHidden() === "", { intervalMs: 300 }).catch((error) => {
    const repairs = readFileSync(`${directory}/server-repairs.json`, "utf8");
    throw new Error(`${listHidden()}\n${repairs}`, { cause: error });
  });
  process.exit(0);
}

const at = (name: string) => `${root}/${name}`;
const work: Record<string, (generation: string) => Promise<unknown>> = {
  copy: (generation) => sftp.copy(id, at(generation), at("copied"), true, "replace"),
  async move(generation) {
    await sftp.copy(id, at(generation), at("moving"), true, "replace");
    await sftp.rename(id, at("moving"), at("moved"), "replace");
  },
  fill: (generation) => sftp.copy(id, at(generation), at("filled"), true, "merge"),
  merge: (generation) => sftp.extractArchive(id, at(`${generation}.tgz`), at("merged"), { overwrite: true }),
  async unpack(generation) {
    await sftp.delete(id, [at("unpacked")], true);
    await sftp.extractArchive(id, at(`${generation}.tgz`), at("unpacked"), { overwrite: false });
  },
  upload: (generation) => sftp.upload(id, at(generation), at("uploaded"), randomUUID()),
  download: (generation) => sftp.download(id, at(generation), at("downloaded"), randomUUID(), true, false),
  async package(generation) {
    await sftp.delete(id, [at("packed")], true);
    await sftp.download(id, at(generation), at("packed"), randomUUID(), true, true);
  },
  save: (generation) => sftp.writeFile(id, at("saved"), generation.repeat(1_000_000)),
  saveForeign: (generation) => sftp.writeFile(id, at("foreign"), generation.repeat(1_000_000)),
};

writeSync(1, "ready\n");
try {
  for (let count = 0; ; count++) {
    const generation = count % 2 ? "one" : "two";
    for (const operation of Object.values(work)) await operation(generation);
  }
} catch (error) {
  writeSync(1, `${(error as Error).message}\n`);
  process.exit(0);
}
