import { memo, useEffect, useState } from "react";
import { brandMark } from "../kit/brand-mark.ts";
import { TransferPanel } from "../transfers/list/transfer-panel.tsx";
import { UpdateButton } from "../updates/update-pill.tsx";
import { ModuleSwitcher } from "./module-switcher.tsx";
import { ThemeToggleButton } from "./theme-toggle.tsx";
import { WindowButtons } from "./window-buttons.tsx";
import "./tool-bar.css";

/** The title bar. It reads none of the layout's state, so that resizing a pane never draws it again. */
export const ToolBar = memo(function ToolBar() {
  return (
    <header className="tool-bar">
      <div className="tool-bar__brand no-drag">
        <img src={brandMark} alt="Zyravik" width="16" height="16" draggable="false" />
        <span className="tool-bar__name">Zyravik</span>
        <AppVersion />
        <UpdateButton />
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the window's buttons do the same for the keyboard */}
      <div className="tool-bar__free" onDoubleClick={() => void window.zyravik.window.maximize()} />
      <div className="tool-bar__controls toolbar-right">
        <TransferPanel />
        <ThemeToggleButton />
        <ModuleSwitcher />
        <WindowButtons />
      </div>
    </header>
  );
});

function AppVersion() {
  const [version, setVersion] = useState("");
  useEffect(() => {
    // Without an answer the version is left out.
    window.zyravik.system.getAppVersion().then(setVersion, () => {});
  }, []);
  return version && <span className="tool-bar__version">{version}</span>;
}
