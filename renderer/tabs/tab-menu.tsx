import { Copy, FolderOpen, Pin, PinOff, RotateCw, X } from "lucide-react";
import type { ReactNode } from "react";
import { ContextMenu, ContextMenuDivider, ContextMenuItem, keepInsideWindow } from "../kit/context-menu.tsx";
import type { Confirm } from "../kit/question/confirm.ts";
import type { usePrompt } from "../kit/question/use-prompt.tsx";
import { cloneSession } from "../sessions/session-actions.ts";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { copyText } from "../state/copy-text.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import type { SessionTab, TabEntry } from "../state/tabs.ts";
import { t as text, useText } from "../texts/index.ts";
import { requestCloseTabs, requestReconnect } from "./close-tabs.ts";

type Prompt = ReturnType<typeof usePrompt>["prompt"];

export interface TabMenuPlace {
  x: number;
  y: number;
  tab: TabEntry;
}

interface TabMenuProps extends TabMenuPlace {
  confirm: Confirm;
  prompt: Prompt;
  onClose(): void;
}

export function TabMenu({ x, y, tab, confirm, prompt, onClose }: TabMenuProps) {
  const t = useText();
  const item = (name: string, icon: ReactNode, run: () => unknown, isDanger = false) => (
    <ContextMenuItem
      className={isDanger ? "tree-context-menu-item--danger" : undefined}
      onClick={() => {
        onClose();
        void run();
      }}
    >
      {icon}
      {name}
    </ContextMenuItem>
  );
  return (
    <ContextMenu
      ref={(menu) => {
        if (menu) keepInsideWindow(menu);
      }}
      className="tab-menu"
      style={{ left: x, top: y }}
      onClose={onClose}
    >
      {tab.kind === "session" && (
        <>
          {item(t("tabBar.reconnect"), <RotateCw aria-hidden="true" />, () => requestReconnect(tab.sessionId, confirm))}
          {item(t("tabBar.cloneTab"), <Copy aria-hidden="true" />, () => cloneSession(tab.sessionId))}
          {item(t("tabBar.rename"), null, () => renameTab(tab, prompt))}
          {item(t("tabBar.copyHost"), null, () => copyHost(tab))}
          {item(t("tabBar.openFileManagerHere"), <FolderOpen aria-hidden="true" />, () => openFileManager(tab))}
          {tab.pinned
            ? item(t("tabBar.unpin"), <PinOff aria-hidden="true" />, () => setPinned(tab, false))
            : item(t("tabBar.pinTab"), <Pin aria-hidden="true" />, () => setPinned(tab, true))}
          <ContextMenuDivider />
        </>
      )}
      {item(t("tabBar.closeOthers"), null, () => requestCloseTabs(unpinnedTabs(tab, "others"), confirm))}
      {item(t("tabBar.closeRight"), null, () => requestCloseTabs(unpinnedTabs(tab, "right"), confirm))}
      {item(t("tabBar.closeTab"), <X aria-hidden="true" />, () => requestCloseTabs([tab.id], confirm), true)}
    </ContextMenu>
  );
}

async function renameTab(tab: SessionTab, prompt: Prompt): Promise<void> {
  const title = await prompt(text("tabBar.renamePrompt"), tab.title);
  if (title) useConnectionStore.getState().updateTab(tab.id, { title });
}

async function copyHost({ sessionId }: SessionTab): Promise<void> {
  const host = useConnectionStore.getState().sessions.get(sessionId)?.host;
  if (!host) return;
  try {
    await copyText(host);
    notify("success", text("tabBar.hostCopied"));
  } catch (error) {
    notify("error", text("tabBar.copyFailed", { error: errorMessage(error) }));
  }
}

function openFileManager(tab: SessionTab): void {
  useConnectionStore.getState().setActiveTab(tab.id);
  useAppStore.getState().showSftpPanel();
}

const setPinned = (tab: SessionTab, pinned: boolean): void =>
  useConnectionStore.getState().updateTab(tab.id, { pinned });

/** Pinned tabs stay when others are closed around them. */
function unpinnedTabs(tab: TabEntry, which: "others" | "right"): string[] {
  const { tabs } = useConnectionStore.getState();
  const place = tabs.findIndex(({ id }) => id === tab.id);
  return tabs
    .filter((other, index) => (which === "right" ? place >= 0 && index > place : other.id !== tab.id))
    .filter((other) => other.kind === "empty" || !other.pinned)
    .map(({ id }) => id);
}
