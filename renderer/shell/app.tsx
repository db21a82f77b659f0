/*
 * Assembles the window: toolbar, panes, bottom bar, and the hosts for dialogs, notices and
 * tooltips. The root reads only the theme and fullscreen, and the two memoized parts take no
 * props, so a change of either does not redraw them. Visibility flags are read further down, where
 * the panes use them.
 */
import { memo, useDeferredValue, useEffect } from "react";
import { SectionErrorBoundary } from "../chrome/error-boundary.tsx";
import { ToolBar } from "../chrome/tool-bar.tsx";
import { useConfirm } from "../kit/question/use-confirm.tsx";
import { GlobalTooltipHost } from "../kit/tooltip/global-tooltip-host.tsx";
import { Sidebar } from "../monitor/panel/sidebar.tsx";
import { useAppStore } from "../state/app-store.ts";
import { useShownBottomTab } from "../state/bottom-tab.ts";
import { useText } from "../texts/index.ts";
import { BottomBar } from "./bottom-bar.tsx";
import { BottomPanel } from "./bottom-panel.tsx";
import { DialogHost } from "./dialog-host.tsx";
import { DroppedKeys } from "./dropped-keys.tsx";
import { Notifications } from "./notifications.tsx";
import { SidePanel } from "./side-panel.tsx";
import { TerminalView } from "./terminal-view.tsx";
import { runWindow } from "./window-life.ts";
import "./shell.css";

/** The workbench of a window. */
export function App() {
  // The theme reaches the styles as a data attribute on the root element.
  const theme = useAppStore((state) => state.theme);
  const fullscreen = useAppStore((state) => state.fullscreen);
  return (
    <div className={fullscreen ? "workbench fullscreen" : "workbench"} data-theme={theme}>
      <WindowLife />
      <ToolBar />
      <Panes />
      <BottomBar />
      <DialogHost />
      <Notifications />
      <DroppedKeys />
      <GlobalTooltipHost />
    </div>
  );
}

/**
 * Draws nothing but the questions that come up. It stands first, so that it listens to the core before any view asks
 * it.
 */
const WindowLife = memo(function WindowLife() {
  const { confirm, cancel, dialog } = useConfirm();
  // Effects of earlier siblings run first, which is why its place in the tree matters. What
  // runWindow returns serves as the cleanup; a new confirm or cancel would end that run and start
  // another.
  useEffect(() => runWindow(confirm, cancel), [confirm, cancel]);
  return dialog;
});

/**
 * A hidden sidebar is unmounted, but a hidden terminal is only folded by a class, so its component
 * keeps its state. Each has an error boundary of its own, so a crash in one leaves the other
 * working.
 */
const Panes = memo(function Panes() {
  const t = useText();
  const sidebarVisible = useAppStore((state) => state.sidebarVisible);
  const terminalVisible = useAppStore((state) => state.terminalVisible);
  const sftpPanelVisible = useAppStore((state) => state.sftpPanelVisible);
  const shownBottomTab = useShownBottomTab();
  // A window starts without it, and has it ready when a session needs it.
  const hasBottomPanel = useDeferredValue(true, false) || shownBottomTab !== null;
  // With sftpPanelVisible on, the bottom panel stays mounted even when no tab is shown and only
  // learns so through isShown. It fills the column when the terminal is folded.
  return (
    <main className="app-main">
      {sidebarVisible && (
        <SidePanel>
          <SectionErrorBoundary name={t("app.nameSidebar")}>
            <Sidebar />
          </SectionErrorBoundary>
        </SidePanel>
      )}
      <div className="content-column">
        <section className={terminalVisible ? "terminal-region" : "terminal-region is-folded"}>
          <SectionErrorBoundary name={t("app.nameTerminal")}>
            <TerminalView terminalVisible={terminalVisible} />
          </SectionErrorBoundary>
        </section>
        {sftpPanelVisible && hasBottomPanel && (
          <BottomPanel isShown={shownBottomTab !== null} fillsColumn={!terminalVisible} />
        )}
      </div>
    </main>
  );
});
