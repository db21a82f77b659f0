import { useAppStore } from "../../state/app-store.ts";
import type { Theme } from "../../state/appearance.ts";

/** Shows an effect without keeping it; the function returned takes it back. Nothing comes back when nothing changed. */
export type Preview = () => (() => void) | undefined;

export const previewTheme =
  (theme: Theme): Preview =>
  () => {
    const { theme: shown, setTheme } = useAppStore.getState();
    if (shown === theme) return;
    setTheme(theme);
    return () => setTheme(shown);
  };

export const previewPane =
  (pane: "sidebarVisible" | "terminalVisible" | "sftpPanelVisible"): Preview =>
  () => {
    const { sidebarVisible, terminalVisible, sftpPanelVisible } = useAppStore.getState();
    const panes = { sidebarVisible, terminalVisible, sftpPanelVisible };
    useAppStore.setState({ [pane]: !panes[pane] });
    return () => useAppStore.setState(panes);
  };
