import type { Terminal } from "@xterm/xterm";
import { ContextMenu, ContextMenuDivider, ContextMenuItem } from "../kit/context-menu.tsx";
import { openDialog } from "../state/open-dialog.ts";
import { useText } from "../texts/index.ts";
import { copySelection, pasteClipboard } from "./clipboard.ts";

const WINDOW_MARGIN = 8;
const MENU_WIDTH = 180;
const MENU_HEIGHT = 160;

/** Where the menu opens for a pointer at (x, y), so that it stays inside the window. */
export function getTerminalMenuPosition(x: number, y: number): { x: number; y: number } {
  return {
    x: Math.max(WINDOW_MARGIN, Math.min(x, window.innerWidth - MENU_WIDTH - WINDOW_MARGIN)),
    y: Math.max(WINDOW_MARGIN, Math.min(y, window.innerHeight - MENU_HEIGHT - WINDOW_MARGIN)),
  };
}

interface TerminalMenuProps {
  terminal: Terminal;
  position: { x: number; y: number };
  onClose(): void;
}

export function TerminalMenu({ terminal, position, onClose }: TerminalMenuProps) {
  const t = useText();
  const closeAfter = (action: () => unknown) => () => {
    onClose();
    void action();
  };
  return (
    <ContextMenu onClose={onClose} style={{ left: position.x, top: position.y }}>
      <ContextMenuItem onClick={closeAfter(() => copySelection(terminal, "terminal-copy"))}>
        {t("terminal.copy")}
      </ContextMenuItem>
      <ContextMenuItem onClick={closeAfter(() => pasteClipboard(terminal))}>{t("terminal.paste")}</ContextMenuItem>
      <ContextMenuDivider />
      <ContextMenuItem onClick={closeAfter(() => openDialog("settings-terminal"))}>
        {t("terminal.settings")}
      </ContextMenuItem>
      <ContextMenuItem onClick={closeAfter(() => terminal.clear())}>{t("terminal.clearTerminal")}</ContextMenuItem>
    </ContextMenu>
  );
}
