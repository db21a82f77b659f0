/*
 * Draws the context menu of one connection at a given place in the window. Connecting and editing
 * are left to the caller and start after the menu has been told to close. Deleting is done here
 * through the connection store, and there the menu closes only once it has succeeded.
 */
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { ContextMenu, ContextMenuDivider, ContextMenuItem, keepInsideWindow } from "../kit/context-menu.tsx";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { useText } from "../texts/index.ts";

export interface ConnectionMenuPlace {
  connection: ConnectionConfig;
  x: number;
  y: number;
  /** The pointer opened it, so the row that it belongs to is marked. */
  marksRow: boolean;
}

interface ConnectionMenuProps extends ConnectionMenuPlace {
  /**
   * The result is ignored, so an asynchronous function fits as well.
   */
  onConnect(connection: ConnectionConfig): unknown;
  onEdit(connection: ConnectionConfig): void;
  onClose(): void;
}

export function ConnectionMenu({ connection, x, y, onConnect, onEdit, onClose }: ConnectionMenuProps) {
  const t = useText();

  /** Moves the connection to the trash, from which it can be taken back. */
  async function remove(): Promise<void> {
    try {
      await useConnectionStore.getState().deleteConnection(connection.id);
      // Reached only after the deletion, so a failure leaves the menu open for another try.
      onClose();
    } catch (error) {
      const message = t("connectionHistory.deleteFailed", { message: errorMessage(error) || String(error) });
      notify("error", message);
    }
  }

  // Makes a click handler that closes the menu first and does not wait for the action, so a slow
  // connection does not keep the menu on screen.
  const closeAfter = (action: (connection: ConnectionConfig) => unknown) => () => {
    onClose();
    void action(connection);
  };
  return (
    <ContextMenu
      ref={(menu) => {
        // React also calls a ref with null when the element is removed.
        if (menu) keepInsideWindow(menu);
      }}
      aria-label={t("connectionHistory.menuAria", { name: connection.name })}
      style={{ left: x, top: y }}
      onClose={onClose}
    >
      <ContextMenuItem onClick={closeAfter(onConnect)}>{t("connectionTree.connect")}</ContextMenuItem>
      <ContextMenuItem onClick={closeAfter(onEdit)}>{t("connectionTree.edit")}</ContextMenuItem>
      <ContextMenuDivider />
      <ContextMenuItem className="tree-context-menu-item--danger" onClick={remove}>
        {t("connectionTree.delete")}
      </ContextMenuItem>
    </ContextMenu>
  );
}
