import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, rmSync } from "node:fs";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { startSshCore } from "./ssh-core.ts";
import { TransferWindow } from "./transfers.ts";
import { waitUntil } from "./wait.ts";

/**
 * A core that quits while it reads a local file whose drive does not answer. Its arguments are the data directory, the
 * connection, and where a folder with a file named "last" is uploaded from and to.
 */
const [, , directory = "", connection = "", from = "", to = ""] = process.argv;
const scope = { after() {} };
const core = await startSshCore(scope, directory);
(await import("../../main/transfers/transfer-handlers.ts")).registerTransferIpcHandlers();
const page = core.openPage(scope);
const config: ConnectionConfig = JSON.parse(connection);
const window = new TransferWindow(page, await page.connect(config), config);

core.sshManager.setTransferRateLimit(10_000);
window.start("upload", { from, to }, { isDirectory: true });
await waitUntil(() => window.rows.size > 1);
// To open a pipe takes until somebody opens its other end.
rmSync(`${from}/last`);
execFileSync("mkfifo", [`${from}/last`]);
core.sshManager.setTransferRateLimit(0);
const threads = "/proc/self/task";
await waitUntil(() =>
  readdirSync(threads).some((id) => readFileSync(`${threads}/${id}/wchan`, "utf8") === "wait_for_partner"),
);
void (await import("../../main/windows/quitting.ts")).forceQuit();
