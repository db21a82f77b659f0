import type { Confirm } from "../../kit/question/confirm.ts";
import { notify } from "../../state/notify.ts";
import { logFailure } from "../../state/page-log.ts";
import { t } from "../../texts/index.ts";
import { notifyFailure } from "./notices.ts";
import { runRemoteScript } from "./remote-script.ts";

export type KillSignal = "TERM" | "KILL";

/** Remembered from the click, because another tab may be in front by the time the question is answered. */
export interface KillTarget {
  sessionId: string;
  pid: number;
  name: string;
}

const SIGNAL_NUMBERS = { TERM: 15, KILL: 9 };
/**
 * Printed after the signal was sent. Without it, the empty output of a successful `kill` would look like that of a lost
 * session.
 */
const SENT_MARK = "---ZV_SIGNAL_SENT---";

/** Printed once the process has ended, which may be long after the signal, or never. */
const ENDED_MARK = "---ZV_PROCESS_ENDED---";

/** Asks, sends the signal and tells the user the outcome. True when the process has ended, which some take time for. */
export async function killProcess(confirm: Confirm, target: KillTarget, signal: KillSignal): Promise<boolean> {
  const { sessionId, pid } = target;
  // To `kill`, zero and negative numbers mean whole groups of processes.
  if (!Number.isSafeInteger(pid) || pid <= 0) return false;
  if (!(await confirm(killQuestion(target, signal)))) return false;
  const waitForEnd = async (script: string) => {
    const output = await runRemoteScript(sessionId, script);
    const hasEnded = output.includes(ENDED_MARK);
    if (hasEnded) notify("success", t("processManager.processTerminated", { pid, signal }));
    return { hasEnded, wasSent: output.includes(SENT_MARK) };
  };
  try {
    const kill = `kill -${SIGNAL_NUMBERS[signal]} ${pid} && echo ${SENT_MARK}`;
    const { hasEnded, wasSent } = await waitForEnd(`${kill} && { ${waitScript(pid, 10, "sleep 0.2 || sleep 1")}; }`);
    if (!wasSent) notify("error", t("processManager.killFailed"));
    else if (!hasEnded) {
      notify("info", t("processManager.signalSent", { pid, signal }));
      waitForEnd(waitScript(pid, 20, "sleep 1")).catch((error) => logFailure("kill", error));
    }
    return hasEnded;
  } catch (error) {
    notifyFailure("processManager.killFailed", error);
    return false;
  }
}

/** A process whose parent has not yet asked for its outcome is still listed, as a zombie, but has ended. */
function waitScript(pid: number, tries: number, pause: string): string {
  const hasEnded = `stat=$(cat /proc/${pid}/stat 2>/dev/null); case "\${stat##*) }" in Z*);; *) ! kill -0 ${pid} 2>/dev/null;; esac`;
  return [
    `hasEnded() { ${hasEnded}; }`,
    `tries=${tries}`,
    `until hasEnded || [ $tries = 0 ]; do tries=$((tries - 1)); ${pause}; done`,
    `if hasEnded; then echo ${ENDED_MARK}; fi`,
  ].join("; ");
}

function killQuestion({ name, pid }: KillTarget, signal: KillSignal) {
  const kind = signal === "KILL" ? "ForceKill" : "Kill";
  return {
    title: t(`processManager.confirm${kind}Title`),
    message: t(`processManager.confirm${kind}Message`, { name, pid }),
    confirmText: t(`processManager.confirm${kind}`),
    danger: signal === "KILL",
    startsOnCancel: true,
  };
}
