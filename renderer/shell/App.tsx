/*
 * Lays out the three panes of the workbench from visibility flags in the store. The sidebar and
 * the files are unmounted when hidden, while the terminal stays mounted and is told whether it is
 * visible.
 */
import { useAppStore } from "../state/app-store.ts";
import { PANES } from "./panes.tsx";
import "./shell.css";

/** The workbench of a window. */
export function App() {
  const sidebarVisible = useAppStore((state) => state.sidebarVisible);
  const terminalVisible = useAppStore((state) => state.terminalVisible);
  const sftpPanelVisible = useAppStore((state) => state.sftpPanelVisible);
  return (
    <div className="workbench">
      <main className="app-main">
        {sidebarVisible && <PANES.sidebar />}
        <PANES.terminal terminalVisible={terminalVisible} />
        {sftpPanelVisible && <PANES.files />}
      </main>
    </div>
  );
}
