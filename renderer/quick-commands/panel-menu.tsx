/*
 * Keeps the state of the panel's context menu in the store and renders it from there.
 * `openContextMenu` records the pointer position and the target, `PanelMenu` draws a menu while
 * that record exists, and `entriesFor` picks the entries by target: a command, a group, or the
 * panel itself for null. Choosing an entry first clears the record and then runs the action.
 */
import type { MouseEvent } from "react";
import { ContextMenu, ContextMenuDivider, ContextMenuItem, keepInsideWindow } from "../kit/context-menu.tsx";
import type { Confirm } from "../kit/question/confirm.ts";
import type { SendMode } from "../state/workbench-store.ts";
import { useText } from "../texts/index.ts";
import type { PlainTextKey } from "../texts/keys.ts";
import {
  copyCommandText,
  deleteCommand,
  deleteGroup,
  duplicateCommand,
  moveCommand,
  moveGroup,
  openNewCommand,
  startNewGroup,
  startRename,
} from "./edit-lists.ts";
import { type PanelItem, useQuickCommandStore } from "./quick-command-store.ts";
import { runByClick } from "./run-command.ts";

/** Opens the menu of a command or a group, or that of the panel itself. */
export function openContextMenu(event: MouseEvent, target: PanelItem | null): void {
  event.preventDefault();
  // The panel around the commands and groups has its own handler, which calls this with a null
  // target. If the event bubbled up to it, the panel's menu would replace the one just opened.
  event.stopPropagation();
  useQuickCommandStore.setState({ contextMenu: { x: event.clientX, y: event.clientY, target } });
}

const closeMenu = (): void => useQuickCommandStore.setState({ contextMenu: null });

/**
 * The text key also serves as the React key of the entry, so it may occur only once in a menu.
 */
type Entry = [name: PlainTextKey, run: (event: MouseEvent) => unknown, look?: "danger"] | "divider";

interface PanelMenuProps {
  confirm: Confirm;
  sendMode: SendMode;
}

export function PanelMenu({ confirm, sendMode }: PanelMenuProps) {
  const t = useText();
  const menu = useQuickCommandStore((state) => state.contextMenu);
  if (!menu) return null;
  return (
    <ContextMenu
      // A menu at another place is a new component, so that it takes the focus again.
      key={`${menu.x} ${menu.y} ${menu.target?.id}`}
      ref={(element) => {
        // React calls a ref callback with null when the element is detached, and there is nothing
        // to place then.
        if (element) keepInsideWindow(element);
      }}
      style={{ left: menu.x, top: menu.y }}
      onClose={closeMenu}
    >
      {entriesFor(menu.target, confirm, sendMode).map((entry, index) => {
        // biome-ignore lint/suspicious/noArrayIndexKey: the entries of a menu stay where they are
        if (entry === "divider") return <ContextMenuDivider key={index} />;
        const [name, run, look] = entry;
        return (
          <ContextMenuItem
            key={name}
            className={look && "tree-context-menu-item--danger"}
            onClick={(event) => {
              closeMenu();
              // The click event is passed on because `runByClick` needs it; the other entries
              // ignore it. A returned promise is not waited for.
              void run(event);
            }}
          >
            {name === "quickCmd.run" && "▶ "}
            {t(name)}
          </ContextMenuItem>
        );
      })}
    </ContextMenu>
  );
}

function entriesFor(target: PanelItem | null, confirm: Confirm, sendMode: SendMode): Entry[] {
  // Read once for each rendering and without a subscription, since `PanelMenu` itself follows only
  // the `contextMenu` value.
  const { commands, groups } = useQuickCommandStore.getState();
  // The target holds just a type and an id, so the command is looked up here and the entries work
  // with its current content.
  const command = target?.type === "cmd" && commands.find(({ id }) => id === target.id);
  if (command) {
    return [
      ["quickCmd.run", (event) => runByClick(event, command, sendMode)],
      "divider",
      ["quickCmd.edit", () => useQuickCommandStore.setState({ dialog: { kind: "edit", command } })],
      ["quickCmd.rename", () => startRename({ type: "cmd", id: command.id })],
      ["quickCmd.copy", () => duplicateCommand(command)],
      ["quickCmdExt.moveForward", () => moveCommand(command.id, -1)],
      ["quickCmdExt.moveBackward", () => moveCommand(command.id, 1)],
      ["quickCmdExt.copyCommandText", () => copyCommandText(command)],
      "divider",
      ["quickCmd.delete", () => deleteCommand(command.id, confirm), "danger"],
    ];
  }
  if (target) {
    return [
      ["quickCmd.addCommand", () => openNewCommand(target.id)],
      "divider",
      ["quickCmd.rename", () => startRename(target)],
      ["quickCmdExt.moveLeft", () => moveGroup(target.id, -1)],
      ["quickCmdExt.moveRight", () => moveGroup(target.id, 1)],
      "divider",
      ["quickCmd.deleteGroup", () => deleteGroup(target.id, confirm), "danger"],
    ];
  }
  const addGroup: Entry = ["quickCmd.addGroup", startNewGroup];
  // Without a group, only adding a group is offered. With one or more, a command can be added too,
  // and no group id is passed because the click was not on a group.
  return groups.length > 0 ? [["quickCmd.addCommand", () => openNewCommand()], addGroup] : [addGroup];
}
