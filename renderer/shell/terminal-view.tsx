import { useEffect } from "react";
import { CommandInput } from "../command-bar/command-input.tsx";
import { PanelProgress } from "../kit/progress.tsx";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { isDetachedWindow } from "../state/window-kind.ts";
import { TabBar } from "../tabs/tab-bar.tsx";
import { FindBar } from "../terminal/find-bar.tsx";
import { Terminal } from "../terminal/terminal-pane.tsx";
import { ConnectionHistoryView } from "../welcome/connection-history-view.tsx";
import "./terminal-view.css";

/**
 * The tabs of a window and what the active one shows. Every session's terminal lives as long as its tab, so that
 * switching tabs loses nothing.
 */
export function TerminalView({ terminalVisible }: { terminalVisible: boolean }) {
  const tabs = useConnectionStore((state) => state.tabs);
  const activeTabId = useConnectionStore((state) => state.activeTabId);
  const findBarSessionId = useAppStore((state) => state.findBarSessionId);
  const activeTab = tabs.find(({ id }) => id === activeTabId);
  const activeSessionId = activeTab?.kind === "session" ? activeTab.sessionId : undefined;
  const hasTabs = tabs.length > 0;

  useEffect(() => {
    // A detached window without tabs is waiting for its first one, or closing after its last.
    if (!hasTabs && !isDetachedWindow) useConnectionStore.getState().ensureEmptyTab();
  }, [hasTabs]);

  // In an order of their own: a terminal that changes its place in the page loses the focus.
  const layers = tabs.filter((tab) => tab.kind === "session").sort((one, other) => (one.id < other.id ? -1 : 1));
  return (
    <>
      <TabBar />
      <div className="terminal-view" hidden={!terminalVisible}>
        {activeSessionId && activeSessionId === findBarSessionId && <FindBar sessionId={activeSessionId} />}
        <div className="terminal-view__stack">
          {layers.map(({ id, sessionId }) => (
            <div key={id} hidden={id !== activeTabId}>
              <Terminal sessionId={sessionId} isCurrentTab={id === activeTabId} />
            </div>
          ))}
          {!hasTabs && isDetachedWindow && <PanelProgress />}
          {activeTab?.kind === "empty" && <ConnectionHistoryView key={activeTab.id} />}
        </div>
        {activeSessionId && <CommandInput key={activeSessionId} sessionId={activeSessionId} />}
      </div>
    </>
  );
}
