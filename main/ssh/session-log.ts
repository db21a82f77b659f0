import { appendFile, mkdir } from "node:fs/promises";
import path from "node:path";
import { parse } from "../../bridge/records/rules.ts";
import { sessionLogId } from "../../bridge/records/services.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

export const logDir = (): string => path.join(getStoreDir(), "logs");
export const logPath = (id: string): string => path.join(logDir(), `${parse(sessionLogId, id)}.log`);
export const createLogDir = () => mkdir(logDir(), { recursive: true, mode: 0o700 });

/** If the disk stalls, output beyond this length is left out of the log, so that it does not fill the memory. */
const MAX_WAITING_LENGTH = 32 * 1024 * 1024;

/** The output of each session that has arrived while its log was being written. */
const waiting = new Map<string, { texts: string[]; length: number; written: PromiseWithResolvers<void> }>();

/** Resolves when all output so far has been written to the logs. */
export const allSessionLogsWritten = () => Promise.all([...waiting.values()].map(({ written }) => written.promise));

/** Appends output to the log of a session, in order. A failure does not affect the session. */
export async function appendSessionLog(sessionId: string, text: string): Promise<void> {
  const log = waiting.get(sessionId) ?? { texts: [], length: 0, written: Promise.withResolvers<void>() };
  if (log.length < MAX_WAITING_LENGTH) log.texts.push(text);
  log.length += text.length;
  if (waiting.has(sessionId)) return;

  waiting.set(sessionId, log);
  try {
    const file = logPath(sessionId);
    await createLogDir();
    while (log.texts.length > 0) {
      const gathered = log.texts.splice(0).join("");
      const missing = log.length - gathered.length;
      if (missing > 0) debugLog("session-log", `the disk was too slow for ${missing} characters of ${sessionId}`);
      log.length = 0;
      await appendFile(file, gathered, { mode: 0o600 });
    }
  } catch (error) {
    debugLog("session-log", messageOf(error));
  } finally {
    waiting.delete(sessionId);
    log.written.resolve();
  }
}
