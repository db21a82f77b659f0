import { shellQuote } from "../../../bridge/shell-quote.ts";
import type { Confirm } from "../../kit/question/confirm.ts";
import { notify, notifyFailure } from "../../state/notify.ts";
import { logFailure } from "../../state/page-log.ts";
import { t } from "../../texts/index.ts";
import { runRemoteScript } from "./remote-script.ts";

export type KillSignal = "TERM" | "KILL";

/** Remembered from the click, because another tab may be in front by the time the question is answered. */
export interface KillTarget {
  sessionId: string;
  pid: number;
  /** As the kernel has it; empty if it is not known. */
  name: string;
  /** Tells the process from a later one with the same pid. Without it, the name has to do. */
  startTicks?: number;
}

const SIGNAL_NUMBERS = { TERM: 15, KILL: 9 };
/**
 * Printed after the signal was sent. Without it, the empty output of a successful `kill` would look like that of a lost
 * session.
 */
const SENT_MARK = "---ZV_SIGNAL_SENT---";

/** Printed instead if the pid does not belong to the listed process. */
const GONE_MARK = "---ZV_PROCESS_GONE---";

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
    return { hasEnded, wasSent: output.includes(SENT_MARK), isGone: output.includes(GONE_MARK) };
  };
  try {
    const kill = `kill -${SIGNAL_NUMBERS[signal]} ${pid} && echo ${SENT_MARK}`;
    const { hasEnded, wasSent, isGone } = await waitForEnd(
      `if ${isListedProcess(target)}; then ${kill} && { ${waitScript(pid, 10, "sleep 0.2 || sleep 1")}; }; else echo ${GONE_MARK}; fi`,
    );
    if (isGone) notify("warning", t("processManager.killTargetGone", { name: nameOf(target), pid }));
    else if (!wasSent) notify("error", t("processManager.killFailed"));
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

/**
 * A condition of the shell. The list may be old, or come from another machine that answers to the same host name. `ss`
 * may cut a name, so its beginning counts.
 */
function isListedProcess({ pid, name, startTicks }: KillTarget): string {
  if (startTicks === undefined) {
    return `case $(cat /proc/${pid}/comm 2>/dev/null) in ${shellQuote(name)}*);; *) false;; esac`;
  }
  return `stat=$(cat /proc/${pid}/stat 2>/dev/null) && set -- \${stat##*)} && shift 19 && [ "$1" = ${startTicks} ]`;
}

const nameOf = ({ name }: KillTarget): string => name || t("networkMonitor.unknownProcess");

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

function killQuestion(target: KillTarget, signal: KillSignal) {
  const kind = signal === "KILL" ? "ForceKill" : "Kill";
  return {
    title: t(`processManager.confirm${kind}Title`),
    message: t(`processManager.confirm${kind}Message`, { name: nameOf(target), pid: target.pid }),
    confirmText: t(`processManager.confirm${kind}`),
    danger: signal === "KILL",
    startsOnCancel: true,
  };
}
