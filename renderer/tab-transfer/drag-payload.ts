import type { ExternalTabPayload } from "../../bridge/records/windows.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { findSessionTab, type TabEntry } from "../state/tabs.ts";
import { windowId } from "../state/window-kind.ts";

/** Any program that a drag ends on can read its data, so that only names the tab. The state goes through the core. */
export type TabDragPayload = ExternalTabPayload;

export function createTabDragPayload(tab: TabEntry): TabDragPayload {
  const origin = { sourceWindowId: windowId, sourceTabId: tab.id };
  return tab.kind === "session"
    ? { kind: "session", ...origin, sessionId: tab.sessionId }
    : { kind: "empty", ...origin };
}

export function parseExternalTabData(text: string): TabDragPayload | undefined {
  try {
    const { kind, sourceWindowId, sourceTabId, sessionId } = JSON.parse(text);
    if (!sourceWindowId || !sourceTabId) return undefined;
    if (kind === "empty") return { kind, sourceWindowId, sourceTabId };
    return kind === "session" && sessionId ? { kind, sourceWindowId, sourceTabId, sessionId } : undefined;
  } catch {
    return undefined; // not a tab of ours
  }
}

export function canReceiveExternalInfo(payload: TabDragPayload): boolean {
  if (payload.sourceWindowId === windowId) return false;
  return payload.kind === "empty" || !findSessionTab(useConnectionStore.getState(), payload.sessionId);
}
