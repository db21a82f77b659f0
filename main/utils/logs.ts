import fs from "node:fs";
import { appendPrivately, inTemporaryDirectory, openPrivateFile } from "./private-files.ts";

const EARLY_CRASH_LOG = inTemporaryDirectory("zyravik-crash.log");
const LOG_FILE = inTemporaryDirectory("zyravik-debug.log");
const QLOG = inTemporaryDirectory("zyravik-quit.log");
const STORE_DIR_LOG = inTemporaryDirectory("zyravik-store-dir.log");

const ENABLED = process.env.ZYRAVIK_DEBUG === "1";
const MAX_LOG_SIZE = 5 * 1024 * 1024;
const RING_CAPACITY = 1024;
const FLUSH_DELAY_MS = 100;

/** Appends to a log file. Never throws, because a failing log must not disturb the application. */
function append(file: string, text: string): boolean {
  try {
    appendPrivately(file, text);
    return true;
  } catch {
    return false;
  }
}

export const messageOf = (error: unknown): string => {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return typeof message === "string" ? message : String(error);
};

/** Logs one line about the application's life cycle: its start, requests to quit, and each step of the exit. */
export function logLifeCycle(text: string): void {
  append(QLOG, `[${Date.now()}] ${text}\n`);
}

/** Writes a debug line, when `ZYRAVIK_DEBUG` is "1". With a single argument the tag is "main". */
export function debugLog(message: string): void;
export function debugLog(tag: string, message: string): void;
export function debugLog(tagOrMessage: string, message?: string): void {
  if (!ENABLED) return;
  const [tag, text] = message === undefined ? ["main", tagOrMessage] : [tagOrMessage, message];
  const line = `[${new Date().toISOString()}] [${tag}] ${text}\n`;
  process.stdout.write(`${line.trimEnd()}\n`);
  buffer.push(line);
  if (buffer.length >= RING_CAPACITY) flushToFile();
  else scheduleFlush();
}

let buffer: string[] = [];
let flushTimer: NodeJS.Timeout | undefined;
let logHandle: number | undefined;

function scheduleFlush() {
  flushTimer ??= setTimeout(flushToFile, FLUSH_DELAY_MS).unref();
}

function flushToFile() {
  clearTimeout(flushTimer);
  flushTimer = undefined;
  if (buffer.length === 0) return;
  const text = buffer.join("");
  buffer = [];
  try {
    logHandle ??= openPrivateFile(LOG_FILE);
    fs.writeFileSync(logHandle, text);
    if (fs.fstatSync(logHandle).size > MAX_LOG_SIZE) keepLaterHalf();
  } catch {
    closeLog(); // the next flush opens it again
  }
}

function closeLog() {
  const handle = logHandle;
  logHandle = undefined;
  try {
    if (handle !== undefined) fs.closeSync(handle);
  } catch {
    // A failure does not matter, because the handle is no longer used.
  }
}

function keepLaterHalf() {
  const lines = fs.readFileSync(LOG_FILE, "utf8").split("\n");
  const shortened = `${LOG_FILE}.${process.pid}`;
  fs.rmSync(shortened, { force: true });
  fs.writeFileSync(shortened, lines.slice(Math.floor(lines.length / 2)).join("\n"), { flag: "wx", mode: 0o600 });
  fs.renameSync(shortened, LOG_FILE);
  closeLog();
}

if (ENABLED) process.on("exit", flushToFile);
// The reader of our output may disappear first, for example when a terminal is closed. Without a listener, the write
// error would end the process.
for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});

function describe(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  return error.stack || `${error.name}: ${error.message}`;
}

/** Returns false if the crash could not be recorded. */
export const recordCrash = (kind: string, error: unknown): boolean =>
  append(EARLY_CRASH_LOG, `[${new Date().toISOString()}] ${kind}\n${describe(error)}\n\n`);

export interface CrashReporter {
  /** Whether the application has started. Until then a failure is fatal; afterwards it is only recorded. */
  isReady(): boolean;
  showErrorBox(title: string, text: string): void | Promise<void>;
}

/** Records every uncaught failure of the core from now on. */
export function installCrashHandler({ isReady, showErrorBox }: CrashReporter): void {
  let hasShownBox = false;

  async function handle(kind: string, error: unknown) {
    const isRecorded = recordCrash(kind, error);
    if (hasShownBox || isReady()) return;
    hasShownBox = true;
    const [summary] = messageOf(error).split("\n");
    const whereToLook = isRecorded ? `\n\n完整信息已写入 / Details:\n${EARLY_CRASH_LOG}` : "";
    try {
      // In both languages, because the settings may not have been loaded yet.
      const text = "程序在启动阶段遇到错误，无法继续运行。\nAn error keeps the program from starting.";
      await showErrorBox("Zyravik 启动失败", `${text}\n\n${summary}${whereToLook}`);
    } catch {
      // The exit code still shows the failure.
    }
    process.exit(1);
  }

  process.on("uncaughtException", (error) => {
    void handle("uncaughtException", error);
    logLifeCycle(`UNCAUGHT: ${messageOf(error)}`);
  });
  process.on("unhandledRejection", (reason) => {
    void handle("unhandledRejection", reason);
    const text = (reason instanceof Error && reason.stack) || String(reason);
    debugLog(`unhandledRejection: ${text}`);
    if (ENABLED) console.error("[main] unhandledRejection:", text);
  });
}

/** Logs when the preferred data directory could not be used. */
export function recordDecision({ dir, source }: { dir: string; source: string }): void {
  if (!source.endsWith("-fallback")) return;
  const line = `[${new Date().toISOString()}] storeDir=${dir} source=${source}`;
  debugLog("store-dir", `数据目录降级：${line}`);
  append(STORE_DIR_LOG, `${line}\n`);
}
