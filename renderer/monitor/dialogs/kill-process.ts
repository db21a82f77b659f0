import type { Confirm } from "../../kit/question/confirm.ts";
import { notify } from "../../state/notify.ts";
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

/** Asks, sends the signal and tells the user the outcome. True when the server has delivered it. */
export async function killProcess(confirm: Confirm, target: KillTarget, signal: KillSignal): Promise<boolean> {
  const { sessionId, pid } = target;
  // To `kill`, zero and negative numbers mean whole groups of processes.
  if (!Number.isSafeInteger(pid) || pid <= 0) return false;
  if (!(await confirm(killQuestion(target, signal)))) return false;
  try {
    const output = await runRemoteScript(sessionId, `kill -${SIGNAL_NUMBERS[signal]} ${pid} && echo ${SENT_MARK}`);
    const wasSent = output.includes(SENT_MARK);
    if (wasSent) notify("success", t("processManager.processTerminated", { pid, signal }));
    else notify("error", t("processManager.killFailed"));
    return wasSent;
  } catch (error) {
    notifyFailure("processManager.killFailed", error);
    return false;
  }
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
