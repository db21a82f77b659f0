/*
 * Draws the row of group tags with the control for adding a group at its end. Clicks and hovering
 * go to expand-group.ts, drags to drag.ts, and keyboard moves to edit-lists.ts. Those change the
 * stores, and the tags pick up the result through their selectors. A tag takes part in drags in
 * two ways: it can be dragged itself, and it is a place where commands and other groups can be
 * dropped.
 */
import { Folder, FolderOpen, Plus } from "lucide-react";
import { type KeyboardEvent, memo } from "react";
import { Button } from "../kit/button.tsx";
import { joinClasses } from "../kit/join-classes.ts";
import { useText } from "../texts/index.ts";
import {
  handleGroupDragLeave,
  handleGroupDragOver,
  handleGroupDragStart,
  handleGroupDrop,
  useQuickCommandDrag,
} from "./drag.ts";
import { moveGroup, startNewGroup } from "./edit-lists.ts";
import { hoverGroup, leaveGroup, toggleGroup } from "./expand-group.ts";
import { commandsIn, UNGROUPED } from "./list-order.ts";
import { NewGroupInput } from "./new-group-input.tsx";
import { openContextMenu } from "./panel-menu.tsx";
import { useQuickCommandStore } from "./quick-command-store.ts";
import { RenameInput } from "./rename-input.tsx";

/** One tag for each group, and one for the commands that have none while there are any. */
export function GroupTags() {
  const t = useText();
  const groups = useQuickCommandStore((state) => state.groups);
  // The selector returns a boolean and not the filtered list, which would be a new array each time
  // and would count as a change.
  const hasUngrouped = useQuickCommandStore((state) => commandsIn(UNGROUPED, state.commands, state.groups).length > 0);
  const isNamingGroup = useQuickCommandStore((state) => state.inlineNewGroup);
  // Once there are groups the button shows only its icon, and this text moves into the tooltip.
  const addGroup = t("quickCmd.addGroup");
  return (
    <div className="quick-commands__groups">
      {groups.map(({ id, name }) => (
        <GroupTag key={id} id={id} name={name} />
      ))}
      {hasUngrouped && <GroupTag id={UNGROUPED} name={t("quickCmdExt.ungrouped")} />}
      {isNamingGroup ? (
        <NewGroupInput />
      ) : (
        <Button
          size="compact"
          className="quick-commands__add-group"
          icon={<Plus aria-hidden="true" />}
          iconOnly={groups.length > 0}
          aria-label={addGroup}
          tooltip={groups.length > 0 ? addGroup : undefined}
          onClick={startNewGroup}
        >
          {addGroup}
        </Button>
      )}
    </div>
  );
}

/**
 * Keys that are not listed give undefined, which the key handler ignores.
 */
const MOVES: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

/**
 * Both props are strings, so memo spares a tag the redraw when only another group was changed.
 */
const GroupTag = memo(function GroupTag({ id, name }: { id: string; name: string }) {
  const t = useText();
  const isOpen = useQuickCommandStore((state) => state.expandedGroupId === id);
  // The type is compared too, since a command can be the item being renamed.
  const isRenamed = useQuickCommandStore(
    ({ inlineRename }) => inlineRename?.type === "group" && inlineRename.id === id,
  );
  const isMenuOpen = useQuickCommandStore(
    ({ contextMenu }) => contextMenu?.target?.type === "group" && contextMenu.target.id === id,
  );
  // Drag events arrive continually and set the state each time. The selected value is a string of
  // classes, so the tag is redrawn only when its marks differ, for instance when the pointer
  // crosses its middle and "lands-before" becomes "lands-after".
  const dragMarks = useQuickCommandDrag((state) =>
    joinClasses(
      state.groupId === id && "is-dragged",
      state.hoverGroupId === id && "is-drop-target",
      state.groupOverId === id && (state.groupOverSide === "left" ? "lands-before" : "lands-after"),
    ),
  );
  // The tag for commands without a group has no record in the list of groups. It cannot be
  // dragged, moved by key or given a menu, but it opens and takes dropped commands like the
  // others.
  const isGroup = id !== UNGROUPED;

  function move(event: KeyboardEvent): void {
    const offset = MOVES[event.key];
    if (!event.altKey || !offset) return;
    // Keeps the browser from acting on Alt with an arrow key, which can mean going back or
    // forward.
    event.preventDefault();
    moveGroup(id, offset);
  }

  // The drop handlers sit on the wrapper and not on the button, so the tag still takes drops while
  // the rename field stands in for the button.
  return (
    <div
      role="none"
      className={joinClasses("quick-commands__place", dragMarks)}
      onDragEnter={(event) => handleGroupDragOver(event, id)}
      onDragOver={(event) => handleGroupDragOver(event, id)}
      onDragLeave={handleGroupDragLeave}
      onDrop={(event) => handleGroupDrop(event, id)}
    >
      {isRenamed ? (
        <RenameInput item={{ type: "group", id }} name={name} />
      ) : (
        <Button
          size="compact"
          className={joinClasses("quick-commands__group", isMenuOpen && "is-menu-target")}
          icon={isOpen ? <FolderOpen aria-hidden="true" /> : <Folder aria-hidden="true" />}
          selected={isOpen}
          aria-expanded={isOpen}
          aria-label={t("quickCmdExt.groupAria", { name })}
          aria-keyshortcuts={isGroup ? "Alt+ArrowLeft Alt+ArrowRight" : undefined}
          data-quick-command-item={id}
          draggable={isGroup}
          onClick={() => toggleGroup(id)}
          onPointerMove={() => hoverGroup(id)}
          onPointerLeave={leaveGroup}
          onKeyDown={isGroup ? move : undefined}
          onContextMenu={isGroup ? (event) => openContextMenu(event, { type: "group", id }) : undefined}
          onDragStart={(event) => handleGroupDragStart(event, id)}
        >
          <span className="quick-commands__text" data-tooltip-overflow>
            {name}
          </span>
        </Button>
      )}
    </div>
  );
});
