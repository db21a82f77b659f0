import { memo, useSyncExternalStore } from "react";
import { useShallow } from "zustand/shallow";
import { FollowDirectorySwitch } from "../files/follow-directory-switch.tsx";
import { SegmentedControl } from "../kit/segmented-control.tsx";
import type { BottomTab } from "../state/bottom-tab.ts";
import { type ConnectionState, useConnectionStore } from "../state/connection-store.ts";
import { countConnected } from "../state/sessions.ts";
import { sessionInFront } from "../state/tabs.ts";
import { useText } from "../texts/index.ts";
import { AppMenuButton } from "./app-menu/app-menu.tsx";
import { SessionLatency, SessionTimer } from "./session-clock.tsx";
import { watchWindowSize } from "./watch-window-size.ts";
import { applyWindowPreset, currentWindowPreset, WINDOW_PRESETS } from "./window-presets.ts";
import "./status-bar.css";

export interface StatusBarProps {
  /** The width of the left block, in pixels, which lines up with the side panel. */
  menuWidth: number;
  shownBottomTab: BottomTab | null;
  onBottomPanelSelect(tab: BottomTab): void;
}

export const StatusBar = memo(function StatusBar({
  menuWidth,
  shownBottomTab: shownTab,
  onBottomPanelSelect,
}: StatusBarProps) {
  return (
    <footer className="status-bar">
      <div className="status-bar__menu" style={{ width: menuWidth }}>
        <AppMenuButton />
      </div>
      <div className="status-bar__panel">
        <BottomPanelSwitch shownTab={shownTab} onSelect={onBottomPanelSelect} />
        {shownTab === "sftp" && <FollowDirectorySwitch />}
      </div>
      <div className="status-bar__session">
        <WindowSizeSwitch />
        <SessionSummary />
      </div>
    </footer>
  );
});

interface BottomPanelSwitchProps {
  shownTab: BottomTab | null;
  onSelect(tab: BottomTab): void;
}

function BottomPanelSwitch({ shownTab, onSelect }: BottomPanelSwitchProps) {
  const t = useText();
  const hasFiles = useConnectionStore((state) => sessionInFront(state) !== undefined);
  const filesTooltip = shownTab === "sftp" ? t("statusBar.collapseFiles") : t("statusBar.expandFiles");
  return (
    <SegmentedControl
      compact
      label={t("statusBar.bottomPanel")}
      value={shownTab}
      onChange={onSelect}
      options={[
        {
          value: "sftp",
          label: t("statusBar.files"),
          tooltip: hasFiles ? filesTooltip : t("sftp.connectToViewFiles"),
          disabled: !hasFiles && shownTab !== "sftp",
        },
        {
          value: "quickcmd",
          label: t("statusBar.commands"),
          tooltip: shownTab === "quickcmd" ? t("statusBar.collapseCommands") : t("statusBar.expandCommands"),
        },
      ]}
    />
  );
}

function WindowSizeSwitch() {
  const t = useText();
  const selected = useSyncExternalStore(watchWindowSize, currentWindowPreset);
  return (
    <SegmentedControl
      compact
      label={t("statusBar.windowSize")}
      value={selected}
      onChange={applyWindowPreset}
      options={(["s", "m", "l"] as const).map((preset) => ({
        value: preset,
        label: t(`windowPreset.${preset}.label`),
        tooltip: `${t(`windowPreset.${preset}.title`)} ${WINDOW_PRESETS[preset].width}×${WINDOW_PRESETS[preset].height}`,
      }))}
    />
  );
}

function SessionSummary() {
  const t = useText();
  const { session, connectedCount } = useConnectionStore(useShallow(selectSummary));
  return (
    <>
      <span className="status-bar__count">{t("statusBar.sessionCount", { count: connectedCount })}</span>
      {session && (
        <SessionTimer
          key={session.id}
          status={session.status}
          connectedAt={session.connectedAt}
          disconnectedAt={session.disconnectedAt}
        />
      )}
      {session?.status === "connected" && <SessionLatency sessionId={session.id} />}
    </>
  );
}

function selectSummary(state: ConnectionState) {
  return { session: state.sessions.get(sessionInFront(state) ?? ""), connectedCount: countConnected(state) };
}
