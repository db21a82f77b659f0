import type { QuickCommand, QuickCommandGroup } from "../../bridge/records/quick-commands.ts";

/**
 * The order of groups is that of their list. The commands of all groups share one list, in which those of a group stand
 * in their order, with others between them. A function that changes nothing returns the list it was given.
 */

/** Stands for the commands without a group, and for those whose group is no longer there. */
export const UNGROUPED = "";

export function commandsIn(groupId: string, commands: QuickCommand[], groups: QuickCommandGroup[]): QuickCommand[] {
  if (groupId !== UNGROUPED) return commands.filter((command) => command.groupId === groupId);
  const groupIds = new Set<string | undefined>(groups.map(({ id }) => id));
  return commands.filter((command) => !groupIds.has(command.groupId));
}

const inGroup = (command: QuickCommand, groupId: string): QuickCommand => ({
  ...command,
  groupId: groupId === UNGROUPED ? undefined : groupId,
});

export function moveQuickCommandGroup(groups: QuickCommandGroup[], groupId: string, offset: number) {
  const index = groups.findIndex(({ id }) => id === groupId);
  return swap(groups, index, index + offset);
}

/** Moves a command among those of its group. */
export function moveQuickCommand(commands: QuickCommand[], commandId: string, offset: number): QuickCommand[] {
  const command = commands.find(({ id }) => id === commandId);
  const siblings = commands.filter(({ groupId }) => groupId === command?.groupId);
  const neighbour = siblings[siblings.findIndex(({ id }) => id === commandId) + offset];
  if (!command || !neighbour) return commands;
  return swap(commands, commands.indexOf(command), commands.indexOf(neighbour));
}

export function moveQuickCommandToAdjacentGroup(
  commands: QuickCommand[],
  groups: QuickCommandGroup[],
  commandId: string,
  offset: number,
): { commands: QuickCommand[]; targetGroupId: string } | null {
  const command = commands.find(({ id }) => id === commandId);
  const index = groups.findIndex(({ id }) => id === command?.groupId);
  const target = index < 0 ? undefined : groups[index + offset];
  if (!command || !target) return null;
  return { commands: moveToGroup(commands, commandId, target.id), targetGroupId: target.id };
}

/** The command keeps its place in the list of all commands. */
export const moveToGroup = (commands: QuickCommand[], commandId: string, groupId: string): QuickCommand[] =>
  commands.map((command) => (command.id === commandId ? inGroup(command, groupId) : command));

/** Puts a command directly in front of another one, into its group. */
export function placeBefore(commands: QuickCommand[], commandId: string, landingId: string): QuickCommand[] {
  const command = commands.find(({ id }) => id === commandId);
  const landing = commands.find(({ id }) => id === landingId);
  if (!command || !landing || command === landing) return commands;
  const moved = { ...command, groupId: landing.groupId };
  return commands.flatMap((listed) => {
    if (listed === command) return [];
    return listed === landing ? [moved, landing] : [listed];
  });
}

/** Makes a command the last one of a group. */
export function placeAtEnd(commands: QuickCommand[], commandId: string, groupId: string): QuickCommand[] {
  const command = commands.find(({ id }) => id === commandId);
  if (!command) return commands;
  const moved = inGroup(command, groupId);
  const others = commands.filter((listed) => listed !== command);
  const isMember = (listed: QuickCommand) => listed.groupId === moved.groupId;
  return [...others.filter((listed) => !isMember(listed)), ...others.filter(isMember), moved];
}

export function placeGroupBeside(
  groups: QuickCommandGroup[],
  groupId: string,
  targetId: string,
  side: "left" | "right",
): QuickCommandGroup[] {
  const group = groups.find(({ id }) => id === groupId);
  const target = groups.find(({ id }) => id === targetId);
  if (!group || !target || group === target) return groups;
  return groups.flatMap((listed) => {
    if (listed === group) return [];
    if (listed !== target) return [listed];
    return side === "left" ? [group, target] : [target, group];
  });
}

function swap<Item>(list: Item[], index: number, other: number): Item[] {
  const [one, two] = [list[index], list[other]];
  if (one === undefined || two === undefined) return list;
  return list.with(index, two).with(other, one);
}
