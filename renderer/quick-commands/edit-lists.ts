/*
 * Carries out the edits that the panel offers for commands and groups: add, change, copy, delete,
 * rename and move. An edit reads the current lists from the store, builds new ones, often with the
 * functions of list-order.ts, and hands them to changeLists. What is merely on view, such as the
 * dialog, the open group or a name field, is set directly in the store. Where an edit removes the
 * control that had the focus, focusIfLost gives the focus to one that remains.
 */
import { MAX_QUICK_COMMAND_NAME_LENGTH } from "../../bridge/limits.ts";
import type { QuickCommand } from "../../bridge/records/quick-commands.ts";
import type { Confirm } from "../kit/question/confirm.ts";
import { copyText } from "../state/copy-text.ts";
import { errorMessage } from "../state/error-message.ts";
import { generateId } from "../state/generate-id.ts";
import { notify } from "../state/notify.ts";
import { t } from "../texts/index.ts";
import {
  moveQuickCommand,
  moveQuickCommandGroup,
  moveQuickCommandToAdjacentGroup,
  moveToGroup,
  UNGROUPED,
} from "./list-order.ts";
import { changeLists, type PanelItem, useQuickCommandStore } from "./quick-command-store.ts";

const panel = useQuickCommandStore;

/** Begins a new command in the group, or in the open one. */
export function openNewCommand(groupId = panel.getState().expandedGroupId ?? UNGROUPED): void {
  // The group opens together with the dialog, so that the new command will be in view once it is
  // added.
  panel.setState({ dialog: { kind: "add", groupId }, expandedGroupId: groupId });
}

export function closeNewCommand(): void {
  panel.setState({ dialog: null });
  focusIfLost(".quick-commands__add-command");
}

export function addCommand(name: string, command: string, groupId: string): void {
  const added = { id: generateId(), name, command, parameters: [], createdAt: Date.now() };
  const { commands } = panel.getState();
  // The command is appended without a group first. moveToGroup then sets the group, and turns
  // UNGROUPED into an absent groupId.
  changeLists({ commands: moveToGroup([...commands, added], added.id, groupId) });
}

/** Parameters that the new text no longer names are dropped. */
export function changeCommand({ id, parameters }: QuickCommand, name: string, command: string): void {
  const kept = parameters.filter((parameter) => command.includes(`$${parameter}`));
  changeRecord({ type: "cmd", id }, { name, command, parameters: kept });
}

export function duplicateCommand(command: QuickCommand): void {
  const name = t("quickCmdExt.duplicateName", { name: command.name }).slice(0, MAX_QUICK_COMMAND_NAME_LENGTH);
  // The copy keeps the group and the parameters. At the end of the shared list it is also the last
  // of its group: copying a1 in "a1 b1 a2" puts the copy behind a2.
  const copy = { ...command, id: generateId(), name, createdAt: Date.now() };
  changeLists({ commands: [...panel.getState().commands, copy] });
}

/**
 * A failure to copy ends in a notification and does not reject, so a caller need not catch it.
 */
export async function copyCommandText({ command }: QuickCommand): Promise<void> {
  try {
    await copyText(command);
    notify("success", t("quickCmdExt.commandCopied"));
  } catch (error) {
    const detail = errorMessage(error) || t("quickCmdExt.clipboardUnavailable");
    notify("error", t("quickCmdExt.copyFailed", { detail }));
  }
}

export async function deleteCommand(commandId: string, confirm: Confirm): Promise<void> {
  const name = panel.getState().commands.find(({ id }) => id === commandId)?.name ?? "";
  const message = t("quickCmd.deleteThisCmd", { name });
  if (!(await confirm({ title: t("quickCmd.deleteConfirm"), message, danger: true }))) return;
  // The list is read again here, because it may have changed while the question was open.
  // Filtering an older list would undo such a change.
  changeLists({ commands: panel.getState().commands.filter(({ id }) => id !== commandId) });
  focusIfLost(".quick-commands__add-command");
}

/** The commands of the group stay, without a group. */
export async function deleteGroup(groupId: string, confirm: Confirm): Promise<void> {
  const name = panel.getState().groups.find(({ id }) => id === groupId)?.name ?? "";
  const message = t("quickCmdExt.deleteGroupMessage", { name });
  if (!(await confirm({ title: t("quickCmd.deleteGroup"), message, danger: true }))) return;
  // Read only after the answer, for the same reason as in deleteCommand.
  const { commands, groups, expandedGroupId } = panel.getState();
  if (expandedGroupId === groupId) panel.setState({ expandedGroupId: null });
  // Both lists go into one call, so the commands lose their group in the same change that removes
  // it.
  changeLists({
    commands: commands.map((command) => (command.groupId === groupId ? { ...command, groupId: undefined } : command)),
    groups: groups.filter(({ id }) => id !== groupId),
  });
  focusIfLost(".quick-commands__add-group");
}

export const startNewGroup = (): void => panel.setState({ inlineNewGroup: true });

export function cancelNewGroup(): void {
  panel.setState({ inlineNewGroup: false });
  focusIfLost(".quick-commands__add-group");
}

export function addGroup(name: string): void {
  // An empty name adds nothing and leaves the field open.
  if (!name) return;
  const group = { id: generateId(), name, expanded: true };
  panel.setState({ expandedGroupId: group.id, inlineNewGroup: false });
  changeLists({ groups: [...panel.getState().groups, group] });
  focusIfLost(".quick-commands__add-command");
}

export const startRename = (item: PanelItem): void => panel.setState({ inlineRename: item });
export const cancelRename = (): void => panel.setState({ inlineRename: null });

/**
 * The field closes in either case. An empty name leaves the old one in place.
 */
export function submitRename(item: PanelItem, name: string): void {
  cancelRename();
  if (name) changeRecord(item, { name });
}

function changeRecord({ type, id }: PanelItem, changes: Partial<QuickCommand>): void {
  const { commands, groups } = panel.getState();
  // Works for both kinds of record. The changed record is a new object and the others stay the
  // same ones; an id that is not in the list changes nothing.
  const change = <Item extends { id: string }>(list: Item[]) =>
    list.map((listed) => (listed.id === id ? { ...listed, ...changes } : listed));
  changeLists(type === "cmd" ? { commands: change(commands) } : { groups: change(groups) });
}

export const moveGroup = (groupId: string, offset: number): void =>
  changeLists({ groups: moveQuickCommandGroup(panel.getState().groups, groupId, offset) });

/**
 * The offset counts within the command's group, not in the shared list. In "a1 b1 a2", moving a1
 * by 1 makes it trade places with a2, past b1.
 */
export const moveCommand = (commandId: string, offset: number): void =>
  changeLists({ commands: moveQuickCommand(panel.getState().commands, commandId, offset) });

/** Moves a command into the group before or after its own, and shows it there. */
export function moveCommandToGroup(commandId: string, offset: number): void {
  const { commands, groups } = panel.getState();
  const moved = moveQuickCommandToAdjacentGroup(commands, groups, commandId, offset);
  // There is no result for a command without a group, or when no group lies on that side. The open
  // group then stays as it is.
  if (!moved) return;
  panel.setState({ expandedGroupId: moved.targetGroupId });
  changeLists({ commands: moved.commands });
}

/** Focuses a control that is only now being drawn, if the focus was lost with what it replaces. */
export function focusIfLost(selector: string): void {
  // The new control exists only after the next drawing. When a focused element is removed, the
  // focus falls back to the body; if it is anywhere else, it has moved on and is left there.
  requestAnimationFrame(() => {
    if (document.activeElement === document.body) document.querySelector<HTMLElement>(selector)?.focus();
  });
}
