/**
 * A server that never stops: every command prints, every folder goes on, and every connection brings more. It runs as a
 * process of its own, so that what it needs is not counted for its client.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import type { Writable } from "node:stream";
import ssh2, { type SFTPWrapper } from "ssh2";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { startHostileServer } from "./hostile-server.ts";
import type { Scope } from "./ssh-server.ts";

const { STATUS_CODE } = ssh2.utils.sftp;
const DIRECTORY = { mode: 0o40755, uid: 0, gid: 0, size: 0, atime: 0, mtime: 0 };

export async function startFloodingServer(scope: Scope): Promise<ConnectionConfig> {
  const server = fork(import.meta.filename, ["serve"]);
  scope.after(() => server.kill("SIGKILL"));
  const [config] = await once(server, "message");
  return config as ConnectionConfig;
}

function flood(output: Writable, text: string): void {
  const bytes = Buffer.from(text.repeat(Math.ceil(1_000_000 / text.length)));
  const writeMore = () => output.write(bytes, () => setImmediate(writeMore));
  writeMore();
}

function drip(output: Writable): void {
  const timer = setInterval(() => output.write("x"), 1);
  output.once("close", () => clearInterval(timer));
}

/** The folder "/endless" has no last entry, and each folder in "/deep" holds another. */
function serveFiles(sftp: SFTPWrapper): void {
  const listed = new Set<string>();
  let count = 0;
  sftp.on("OPENDIR", (id, path) => {
    listed.delete(path);
    sftp.handle(id, Buffer.from(path));
  });
  sftp.on("READDIR", (id, handle) => {
    const path = handle.toString();
    if (path !== "/endless" && listed.has(path)) return sftp.status(id, STATUS_CODE.EOF);
    listed.add(path);
    const names =
      path === "/endless" ? Array.from({ length: 100 }, () => `${count++}`.padStart(200, "entry")) : ["deeper"];
    const longname = "drwxr-xr-x 2 root root 0 Jan 1 00:00 name";
    sftp.name(
      id,
      names.map((filename) => ({ filename, longname, attrs: DIRECTORY })),
    );
  });
  sftp.on("LSTAT", (id) => sftp.attrs(id, DIRECTORY));
  sftp.on("STAT", (id) => sftp.attrs(id, DIRECTORY));
  sftp.on("CLOSE", (id) => sftp.status(id, STATUS_CODE.OK));
  sftp.on("RMDIR", (id) => sftp.status(id, STATUS_CODE.FAILURE));
}

if (process.argv[2] === "serve") {
  const frame =
    "MON2 1 1000 1000 1 1\n---S1---\ncpu 1 2 3 4\n---S1---\n\n---S1---\n\n---S1---\n\n---S1---\n\n---S1---\n\n---MON_END--- 1---\n";
  const config = await startHostileServer(
    { after() {} },
    {
      connected(client) {
        client.on("tcpip", (accept) => flood(accept(), "x"));
      },
      exec(channel, command) {
        if (command.includes("byte by byte")) return drip(channel);
        if (command.includes("errors")) return flood(channel.stderr, "error\n");
        flood(channel, command.includes("MON2") ? frame : "without a line feed");
      },
      sftp: serveFiles,
    },
  );
  process.send?.(config);
}
