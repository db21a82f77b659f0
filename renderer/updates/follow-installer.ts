import type { UpdateProgressRecord } from "../../bridge/records/services.ts";

const PROGRESS_POLL_MS = 500;
const ALIVE_POLL_MS = 250;
const CLOSE_WITHOUT_PID_MS = 2000;
const CLOSE_AFTER_ALIVE_MS = 1200;
const GIVE_UP_MS = 30_000;
const LONGEST_LIFE_MS = 300_000;

/** Reports the installer's progress, and calls `close` once the new version runs. The function returned ends it. */
export function followInstaller(show: (record: UpdateProgressRecord) => void, close: () => void): () => void {
  let launchedPid: number | null = null;
  let cancelClosing = () => {};
  const cap = setTimeout(close, LONGEST_LIFE_MS);
  const stopPolling = poll(window.zyravik.updater.getProgress, PROGRESS_POLL_MS, 0, (record) => {
    if (!record) return;
    show(record);
    const pid = record.phase === "done" ? (record.launchedPid ?? 0) : null;
    if (pid === launchedPid) return;
    launchedPid = pid;
    cancelClosing();
    if (pid !== null) cancelClosing = closeWhenRunning(pid, close);
  });
  return () => {
    clearTimeout(cap);
    stopPolling();
    cancelClosing();
  };
}

function closeWhenRunning(pid: number, close: () => void): () => void {
  const timers = [setTimeout(close, pid ? GIVE_UP_MS : CLOSE_WITHOUT_PID_MS)];
  const askIfAlive = async () => pid > 0 && window.zyravik.updater.isProcessAlive(pid);
  const stopPolling = poll(askIfAlive, ALIVE_POLL_MS, ALIVE_POLL_MS, (isAlive) => {
    if (!isAlive) return;
    stopPolling();
    timers.push(setTimeout(close, CLOSE_AFTER_ALIVE_MS));
  });
  return () => {
    stopPolling();
    timers.forEach(clearTimeout);
  };
}

/** Asks again some time after each answer, so that requests never overlap. */
function poll<Answer>(
  ask: () => Promise<Answer>,
  intervalMs: number,
  firstDelayMs: number,
  onAnswer: (answer: Answer) => void,
): () => void {
  let isStopped = false;
  const run = async () => {
    if (isStopped) return;
    try {
      const answer = await ask();
      if (!isStopped) onAnswer(answer);
    } catch {
      // A failed request is ignored; the next one follows soon.
    }
    setTimeout(run, intervalMs);
  };
  setTimeout(run, firstDelayMs);
  return () => {
    isStopped = true;
  };
}
