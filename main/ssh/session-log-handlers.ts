import { readdir, readFile, stat, unlink } from "node:fs/promises";
import path from "node:path";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { coreFailure } from "../../bridge/error-kinds.ts";
import type { SessionLogEntry } from "../../bridge/records/services.ts";
import { openFile } from "../../desktop/system-files.ts";
import { registerHandle } from "../ipc/frame.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { stopAtQuit } from "../utils/stop-at-quit.ts";
import { allSessionLogsWritten, createLogDir, logDir, logPath } from "./session-log.ts";

const MAX_LOG_READ_BYTES = 16 * 1024 * 1024;

export function registerSessionLogIpcHandlers(): void {
  registerHandle(IPC_CHANNELS.SESSION_LOG_LIST, listSessionLogs);
  registerHandle(IPC_CHANNELS.SESSION_LOG_READ, (_event, id) => readSessionLog(id));
  registerHandle(IPC_CHANNELS.SESSION_LOG_DELETE, (_event, id) => deleteSessionLog(id));
  registerHandle(IPC_CHANNELS.SESSION_LOG_OPEN_DIR, openLogDir);
  stopAtQuit("files", allSessionLogsWritten);
}

const ensureLogDir = () =>
  createLogDir().catch((error) => debugLog("session-log", `ensureLogDir failed: ${messageOf(error)}`));

/** Returns all logs, beginning with the one that was written to last. */
async function listSessionLogs(): Promise<SessionLogEntry[]> {
  await ensureLogDir();
  const names = (await readdir(logDir())).filter((name) => name.endsWith(".log"));
  const entries = names.map(async (name) => {
    const { size, birthtimeMs: createdAt, mtimeMs: updatedAt } = await stat(path.join(logDir(), name));
    return { id: name.slice(0, -".log".length), connectionName: "", host: "", size, createdAt, updatedAt };
  });
  return (await Promise.all(entries)).sort((one, other) => other.updatedAt - one.updatedAt);
}

async function readSessionLog(id: string): Promise<string> {
  try {
    if ((await stat(logPath(id))).size > MAX_LOG_READ_BYTES) throw coreFailure("日志超过 16 MB，请在日志目录中查看");
    return await readFile(logPath(id), "utf8");
  } catch (cause) {
    throw coreFailure("读取日志失败: {}", { values: [messageOf(cause)], cause });
  }
}

async function deleteSessionLog(id: string): Promise<void> {
  try {
    await unlink(logPath(id));
  } catch (cause) {
    throw coreFailure("删除日志失败: {}", { values: [messageOf(cause)], cause });
  }
}

async function openLogDir(): Promise<void> {
  await ensureLogDir();
  openFile(logDir()).catch((error) => debugLog("session-log", messageOf(error)));
}
