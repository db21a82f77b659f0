import { randomUUID } from "node:crypto";
import { constants, existsSync } from "node:fs";
import { cp, readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { coreFailure } from "../../bridge/error-kinds.ts";
import { installation } from "../../desktop/installation.ts";
import { runProgram } from "../../desktop/run-program.ts";
import { getStoreDir, probeWritableDir } from "../utils/data-directory.ts";
import { allFilesWritten } from "../utils/json-file.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { USER_DATA_DIR } from "../utils/places.ts";
import { makePrivateDirectory } from "../utils/private-files.ts";
import { detectChannel, isTelemetryAllowed } from "./install-event.ts";
import { APPLICATION, RUNTIME, STARTER, startCommand } from "./program-layout.ts";
import { createConfigSnapshot } from "./snapshots.ts";
import { startDetached } from "./start-detached.ts";
import { stateFilesIn, type UpdateHelperConfig, writeInProgress } from "./state-files.ts";
import { getUpdateDir } from "./update-folder.ts";

const INSTALLER = path.join(APPLICATION, "dist", "core", "installer.js");

/** Starts the installer with a verified package, and opens the window that shows its progress. */
export async function startInstallation(
  packagePath: string,
  targetVersion: string,
  mayQuit: () => Promise<boolean>,
): Promise<void> {
  if (!installation.isInstalled) throw coreFailure("从源码运行时无法在应用内更新");
  const installDir = path.dirname(installation.executablePath);
  if (!probeWritableDir(installDir)) {
    throw coreFailure("安装目录需要管理员权限，无法在应用内更新：请从官网下载最新版安装包覆盖安装");
  }
  if (!existsSync(path.join(installDir, INSTALLER))) throw coreFailure("独立更新辅助程序缺失");

  const config = describeInstallation(installDir, packagePath, targetVersion);
  // Copying takes several seconds. It is done before the user is asked, so that no new work can be started after the
  // answer.
  const runtimeDir = await createRuntime(installDir);
  try {
    if (!(await mayQuit())) throw coreFailure("已取消退出", { kind: "cancelled" });
    await startInstaller(runtimeDir, config);
  } catch (error) {
    await rm(runtimeDir, { recursive: true, force: true }).catch(() => {}); // the next install removes it
    throw error;
  }
  await startMonitor(runtimeDir, config.progressPath);
}

function describeInstallation(installDir: string, packagePath: string, targetVersion: string): UpdateHelperConfig {
  return {
    currentProcessId: process.pid,
    installDir,
    extractDir: path.join(getUpdateDir(), `zyravik-new-${randomUUID()}`),
    packagePath,
    backupRoot: path.join(USER_DATA_DIR, "update-backup"),
    dataDir: getStoreDir(),
    currentVersion: installation.version,
    targetVersion,
    channel: detectChannel(),
    ...stateFilesIn(getStoreDir()),
    telemetryEnabled: isTelemetryAllowed(),
  };
}

/** Copies the runtime, because the installer and its window cannot run from the files that they replace. */
async function createRuntime(installDir: string): Promise<string> {
  // Some systems do not allow programs to run from a home directory. The installation's own directory must allow it,
  // since this program runs from there.
  const roots = [path.join(USER_DATA_DIR, "update-runtime"), path.join(installDir, ".update-runtime")];
  const failures: unknown[] = [];
  for (const root of roots) {
    const runtimeDir = path.join(root, randomUUID());
    try {
      makePrivateDirectory(root);
      // Copies that are still in use cannot be removed. The next installation tries again.
      await Promise.allSettled((await readdir(root)).map((name) => rm(path.join(root, name), { recursive: true })));
      await copyRuntime(installDir, runtimeDir);
      const { code } = await runProgram(path.join(runtimeDir, RUNTIME), ["--version"]);
      if (code !== 0) throw coreFailure("更新运行时副本不完整");
      return runtimeDir;
    } catch (error) {
      failures.push(error);
      await rm(runtimeDir, { recursive: true, force: true }).catch(() => {}); // the next install removes it
    }
  }
  throw failures[0];
}

async function copyRuntime(installDir: string, runtimeDir: string): Promise<void> {
  const filter = (source: string) => path.basename(source).toLowerCase() !== "data";
  for (const name of [APPLICATION, STARTER]) {
    const options = { recursive: true, filter, mode: constants.COPYFILE_FICLONE };
    await cp(path.join(installDir, name), path.join(runtimeDir, name), options);
  }
  if (!existsSync(path.join(runtimeDir, RUNTIME))) throw coreFailure("更新运行时副本不完整");
}

async function startInstaller(runtimeDir: string, config: UpdateHelperConfig): Promise<void> {
  const configPath = path.join(getUpdateDir(), `zyravik-update-${randomUUID()}.json`);
  await writeFile(configPath, JSON.stringify(config));
  // The result of the previous update must not be taken for the result of this one.
  for (const file of [config.progressPath, config.failurePath]) await rm(file, { force: true });
  await allFilesWritten();
  await createConfigSnapshot(config.dataDir).catch((error) => debugLog("updater", `no snapshot: ${messageOf(error)}`));
  await writeInProgress(config, Date.now()).catch((error) =>
    debugLog("updater", `写更新进行中标记失败：${messageOf(error)}`),
  );
  const installer = path.join(runtimeDir, INSTALLER);
  try {
    await startDetached([path.join(runtimeDir, RUNTIME), installer, configPath], { cwd: runtimeDir });
  } catch (error) {
    await rm(config.inProgressPath, { force: true });
    throw error;
  }
  debugLog("updater", `installer started: ${installer} in ${runtimeDir}`);
}

async function startMonitor(runtimeDir: string, progressPath: string): Promise<void> {
  const env = { ...process.env, ZYRAVIK_UPDATE_MONITOR: "1", ZYRAVIK_UPDATE_PROGRESS_PATH: progressPath };
  try {
    await startDetached([...startCommand(runtimeDir), "--update-monitor"], { cwd: runtimeDir, env });
    debugLog("updater", "独立进度窗口已启动");
  } catch (error) {
    debugLog("updater", `进度窗口启动失败：${messageOf(error)}`);
  }
}
