/**
 * The update installer. It is a separate process that runs from a copy of the installation while the application is not
 * running. Even if it fails or is killed at any point, the start script finds one complete version. It never changes
 * the user's data.
 */
import { readFile, rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { isProcessAlive } from "../../../desktop/processes.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { startCommand } from "../program-layout.ts";
import { startDetached } from "../start-detached.ts";
import type { UpdateHelperConfig } from "../state-files.ts";
import { extractPackage } from "./extract.ts";
import { launchNewVersion } from "./launch.ts";
import { InstallerStatus } from "./status.ts";
import { ProgramSwap } from "./swap.ts";

const EXIT_TIMEOUT_MS = 60_000;

const [, , configPath = ""] = process.argv;
const config: UpdateHelperConfig = JSON.parse(await readFile(configPath, "utf8"));
const status = new InstallerStatus(config);
const swap = new ProgramSwap(config);

await install().catch(recover);
await removeWorkingFiles();

async function install(): Promise<void> {
  await status.blockStarts();
  await status.report({ phase: "waiting-exit", percent: 5 });
  await waitForExit(config.currentProcessId);
  await status.report({ phase: "extracting", percent: 15 });
  await extractPackage(config.packagePath, config.extractDir);
  await status.report({ phase: "backing-up", percent: 50 });
  await swap.backUp();
  await status.report({ phase: "replacing", percent: 70 });
  await swap.replace();
  await status.report({ phase: "launching", percent: 90 });
  await status.allowStarts();
  const launchedPid = await launchNewVersion(config.installDir);
  await status.report({ phase: "done", percent: 100, launchedPid });
  await swap.removeLeftovers().catch(log);
}

async function recover(error: unknown): Promise<void> {
  let reason = messageOf(error);
  let rolledBack = true;
  await status.blockStarts();
  // On a full disk, this frees space for the rollback, the report and the files of the old version.
  await removeWorkingFiles();
  try {
    await swap.rollBack();
  } catch (rollbackError) {
    reason = `${reason}; Rollback failed: ${messageOf(rollbackError)}`;
    rolledBack = false;
  }
  if (rolledBack) await swap.removeLeftovers().catch(log);
  await status.reportFailure(reason, rolledBack);
  await status.allowStarts();
  if (rolledBack) await startDetached(startCommand(config.installDir), { cwd: config.installDir }).catch(log);
}

async function removeWorkingFiles(): Promise<void> {
  for (const item of [config.extractDir, config.packagePath, configPath]) {
    await rm(item, { recursive: true, force: true }).catch(log);
  }
}

async function waitForExit(processId: number): Promise<void> {
  for (const startedAt = performance.now(); isProcessAlive(processId); await sleep(50)) {
    if (performance.now() - startedAt > EXIT_TIMEOUT_MS) throw new Error("Timed out waiting for Zyravik to exit");
  }
}

function log(error: unknown): void {
  debugLog("installer", messageOf(error));
}
