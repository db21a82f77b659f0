import { useEffect, useEffectEvent } from "react";
import { useAppStore } from "../../../state/app-store.ts";
import { notifyFailure } from "../../../state/notify.ts";
import { startPolling } from "../polling.ts";
import { runRemoteScript } from "../remote-script.ts";
import { buildProcessDetailScript } from "./detail-script.ts";

const PROCESS_DETAIL_REFRESH_MS = 5000;
const PROCESS_DETAIL_SNAPSHOT_EVENT = "zyravik:process-detail-snapshot";

export interface ProcessDetailSnapshot {
  sessionId: string;
  pid: number;
  output: string;
}

/** Keeps the open detail dialog fresh, while its process belongs to the process manager's session. */
export function useDetailRefreshCycle(sessionId: string | undefined): void {
  const isOpen = useAppStore((state) => state.processDetailOpen);
  const nonce = useAppStore((state) => state.processListNonce);
  useEffect(() => {
    if (!isOpen || !sessionId) return;
    return startPolling(
      (signal) => pollProcessDetail(sessionId, signal),
      () => PROCESS_DETAIL_REFRESH_MS,
    ).stop;
  }, [isOpen, sessionId]);

  const pollOnce = useEffectEvent(() => sessionId && pollProcessDetail(sessionId));
  useEffect(() => {
    if (nonce > 0) void pollOnce();
  }, [nonce]);
}

export async function pollProcessDetail(sessionId: string, signal?: AbortSignal): Promise<void> {
  const { processDetailOpen, detailProcess, detailProcessSessionId } = useAppStore.getState();
  const pid = detailProcess?.pid;
  if (!processDetailOpen || !pid || detailProcessSessionId !== sessionId) return;
  try {
    const output = await runRemoteScript(sessionId, buildProcessDetailScript(pid));
    dispatchProcessDetailSnapshot({ sessionId, pid, output });
  } catch (error) {
    if (!signal?.aborted) notifyDetailFailure(sessionId, pid, error);
  }
}

/** The dialog's own request and the cycle's fail together, and share one notice. */
export function notifyDetailFailure(sessionId: string, pid: number, error: unknown): void {
  notifyFailure("processManager.detailFetchFailed", error, `process-detail:${sessionId}:${pid}`);
}

function dispatchProcessDetailSnapshot(detail: ProcessDetailSnapshot): void {
  window.dispatchEvent(new CustomEvent(PROCESS_DETAIL_SNAPSHOT_EVENT, { detail }));
}

export function onProcessDetailSnapshot(listener: (snapshot: ProcessDetailSnapshot) => void): () => void {
  const receive = (event: Event) => listener((event as CustomEvent<ProcessDetailSnapshot>).detail);
  window.addEventListener(PROCESS_DETAIL_SNAPSHOT_EVENT, receive);
  return () => window.removeEventListener(PROCESS_DETAIL_SNAPSHOT_EVENT, receive);
}
