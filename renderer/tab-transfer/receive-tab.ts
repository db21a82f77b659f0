import type { CommandHistoryEntry } from "../../bridge/records/command-history.ts";
import { useAppStore } from "../state/app-store.ts";
import { MAX_COMMAND_HISTORY } from "../state/command-history.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { generateId } from "../state/generate-id.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { t } from "../texts/index.ts";
import type { TabDragPayload } from "./drag-payload.ts";
import { fetchTabState, forgetMovedSession, restoreTabState, saveAgain } from "./tab-state.ts";

/** Takes over a tab that was dropped from another window. After a failure, which is notified, that window keeps it. */
export async function receiveExternalTab(payload: TabDragPayload, slot: number): Promise<void> {
  try {
    await takeOver(payload, slot);
  } catch (reason) {
    const error = errorMessage(reason) || t("terminal.unknownError");
    logFailure("receiveExternalTab", "failed to receive tab:", error);
    notify("error", t("tabBar.receiveTabFailed", { error }));
  }
}

async function takeOver(payload: TabDragPayload, slot: number): Promise<void> {
  const { system } = window.zyravik;
  const answer = await system.consumeExternalTab(payload);
  if (!answer.success) throw new Error(t("tabBar.sourceWindowNoResponse"));
  if (payload.kind === "empty") return useConnectionStore.getState().addTab({ id: generateId(), kind: "empty" }, slot);

  const { handoffId, status = "connected" } = answer;
  const { sessionId } = payload;
  try {
    const data = await fetchTabState(sessionId);
    mergeCommandHistory(data.commandHistory);
    await restoreTabState(data, status, slot);
    system.rendererReady({ handoffId, sessionId, success: true });
    saveAgain(data);
  } catch (error) {
    forgetMovedSession(sessionId);
    system.rendererReady({ handoffId, sessionId, success: false, error: errorMessage(error) });
    throw error;
  }
}

function mergeCommandHistory(carried: CommandHistoryEntry[]): void {
  if (carried.length === 0) return;
  const merged = [...useAppStore.getState().commandHistory];
  for (const entry of carried) {
    if (!merged.some(({ time, cmd }) => time === entry.time && cmd === entry.cmd)) merged.push(entry);
  }
  merged.sort((one, other) => one.time - other.time);
  useAppStore.setState({ commandHistory: merged.slice(-MAX_COMMAND_HISTORY) });
  window.zyravik.store.appendCommandHistory(carried).catch((error) => logFailure("command-history", error));
}
