/*
 * Shows the commands of one group as buttons that run, rename, move and open a menu. What is being
 * renamed, dragged or added lives in two shared stores, and the components here read just the
 * parts that concern them. Pointer drags go to the drag handlers, and Alt with an arrow key makes
 * the same kinds of moves from the keyboard. Both the surrounding area and the single places
 * accept drops: the area for the end of the group, a place for the position before its command.
 */
import { Plus } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, memo, useMemo, useRef } from "react";
import type { QuickCommand } from "../../bridge/records/quick-commands.ts";
import { Button } from "../kit/button.tsx";
import { joinClasses } from "../kit/join-classes.ts";
import type { SendMode } from "../state/workbench-store.ts";
import { useText } from "../texts/index.ts";
import {
  handleCmdDragLeave,
  handleCmdDragOver,
  handleCmdDragStart,
  handleCmdDrop,
  handleDropAtEnd,
  handleGridDragLeave,
  handleGridDragOver,
  useQuickCommandDrag,
} from "./drag.ts";
import { moveCommand, moveCommandToGroup, openNewCommand } from "./edit-lists.ts";
import { commandsIn } from "./list-order.ts";
import { openContextMenu } from "./panel-menu.tsx";
import { useQuickCommandStore } from "./quick-command-store.ts";
import { RenameInput } from "./rename-input.tsx";
import { runByClick } from "./run-command.ts";

export function CommandGrid({ groupId, sendMode }: { groupId: string; sendMode: SendMode }) {
  const t = useText();
  const allCommands = useQuickCommandStore((state) => state.commands);
  const groups = useQuickCommandStore((state) => state.groups);
  // True while a command is being added to whichever group. The add button is hidden for that
  // time.
  const isAdding = useQuickCommandStore(({ dialog }) => dialog?.kind === "add");
  const isDropTarget = useQuickCommandDrag((state) => state.gridGroupId === groupId);
  // The group alone is not enough: the mark also needs a command that is being dragged.
  const landsAtEnd = useQuickCommandDrag((state) => state.cmdId !== null && state.dropAtEndGroupId === groupId);
  // Worked out again when the group or one of the lists changes, not on each change of the drag
  // marks.
  const commands = useMemo(() => commandsIn(groupId, allCommands, groups), [groupId, allCommands, groups]);
  const isEmpty = commands.length === 0;
  const addCommand = t("quickCmd.addCommand");
  return (
    <div
      role="none"
      className={joinClasses("quick-commands__commands", isDropTarget && "is-drop-target")}
      onDragEnter={(event) => handleGridDragOver(event, groupId)}
      onDragOver={(event) => handleGridDragOver(event, groupId)}
      onDragLeave={handleGridDragLeave}
      onDrop={(event) => handleDropAtEnd(event, groupId)}
    >
      {isEmpty && <p className="quick-commands__hint">{t("quickCmdExt.emptyGroupHint")}</p>}
      <div className="quick-commands__grid">
        {commands.map((command, index) => (
          <CommandButton
            key={command.id}
            command={command}
            label={t("quickCmdExt.commandAria", { name: command.name })}
            groupId={groupId}
            sendMode={sendMode}
            landsAfter={landsAtEnd && index === commands.length - 1}
          />
        ))}
        {!isAdding && (
          <div className="quick-commands__place">
            <Button
              variant={isEmpty ? "secondary" : "ghost"}
              className="quick-commands__add-command"
              icon={<Plus aria-hidden="true" />}
              iconOnly={!isEmpty}
              aria-label={addCommand}
              tooltip={isEmpty ? undefined : addCommand}
              onClick={() => openNewCommand(groupId)}
            >
              {addCommand}
            </Button>
          </div>
        )}
      </div>
    </div>
  );
}

/** Moves by Alt and an arrow key: within the group, or into the one before or after it. */
const MOVES: Record<string, (commandId: string) => void> = {
  // The number is the direction: -1 towards the start, 1 towards the end. Left and right change
  // the place within the group, up and down the group itself.
  ArrowLeft: (id) => moveCommand(id, -1),
  ArrowRight: (id) => moveCommand(id, 1),
  ArrowUp: (id) => moveCommandToGroup(id, -1),
  ArrowDown: (id) => moveCommandToGroup(id, 1),
};

interface CommandButtonProps {
  command: QuickCommand;
  label: string;
  /** The group in which it is shown. */
  groupId: string;
  sendMode: SendMode;
  /**
   * Set on the last command alone, while a dragged one would land at the end of the group. An
   * empty group has no button to carry the mark.
   */
  landsAfter: boolean;
}

/**
 * Memoized, because the grid renders again whenever a drag enters or leaves it. Buttons whose
 * props are unchanged are then skipped, and each reads its own marks from the stores.
 */
const CommandButton = memo(function CommandButton(props: CommandButtonProps) {
  const { command, label, groupId, sendMode, landsAfter } = props;
  const { id, name } = command;
  // The type is checked along with the id, since the renaming may concern something other than a
  // command.
  const isRenamed = useQuickCommandStore(({ inlineRename }) => inlineRename?.type === "cmd" && inlineRename.id === id);
  const isMenuOpen = useQuickCommandStore(
    ({ contextMenu }) => contextMenu?.target?.type === "cmd" && contextMenu.target.id === id,
  );
  // Gives a text and not an object, so two equal results count as the same and do not render the
  // button again.
  const dragMarks = useQuickCommandDrag((state) =>
    joinClasses(state.cmdId === id && "is-dragged", state.cmdOverId === id && "lands-before"),
  );

  // A click elsewhere ends the renaming. It must not also run the command that happens to be under the pointer.
  const endsRename = useRef(false);

  function run(event: MouseEvent): void {
    // A click made with the keyboard has the detail 0. No pointer went down for it, so the ref may
    // still hold the answer for an earlier press and is not asked.
    if (event.detail === 0 || !endsRename.current) runByClick(event, command, sendMode);
  }

  function handleKey(event: KeyboardEvent): void {
    // A button is pressed again and again while Enter is held down.
    if (event.repeat && event.key === "Enter") event.preventDefault();
    // Without Alt the arrow keys keep their usual effect, and other keys pass through even with
    // Alt.
    const action = event.altKey && MOVES[event.key];
    if (!action) return;
    // In some browsers Alt and the left arrow would go back a page.
    event.preventDefault();
    action(id);
  }

  return (
    <div
      role="none"
      className={joinClasses("quick-commands__place", dragMarks, landsAfter && "lands-after")}
      onDragEnter={(event) => handleCmdDragOver(event, id, groupId)}
      onDragOver={(event) => handleCmdDragOver(event, id, groupId)}
      onDragLeave={handleCmdDragLeave}
      onDrop={(event) => handleCmdDrop(event, id, groupId)}
    >
      {isRenamed ? (
        <RenameInput item={{ type: "cmd", id }} name={name} />
      ) : (
        <Button
          variant="secondary"
          className={joinClasses("quick-commands__command", isMenuOpen && "is-menu-target")}
          aria-label={label}
          aria-keyshortcuts="Alt+ArrowLeft Alt+ArrowRight Alt+ArrowUp Alt+ArrowDown"
          data-tooltip={shorten(command.command)}
          data-quick-command-item={id}
          draggable
          onPointerDown={() => {
            // Asked when the pointer goes down, because the focus moves after that and can end the
            // renaming before the click arrives. It is written anew at each press, so it does not
            // block the next click.
            endsRename.current = useQuickCommandStore.getState().inlineRename !== null;
          }}
          onClick={run}
          onKeyDown={handleKey}
          onContextMenu={(event) => openContextMenu(event, { type: "cmd", id })}
          onDragStart={(event) => handleCmdDragStart(event, id)}
        >
          <span className="quick-commands__text">{name}</span>
        </Button>
      )}
    </div>
  );
});

/** Shortens a script to what a tooltip can show. */
function shorten(text: string): string {
  // Takes up to ten lines with their line breaks. The pattern can also match nothing at all, so it
  // fits any text.
  const [start = ""] = text.match(/^(.*\n?){0,10}/) ?? [];
  // Ten lines can still be very long, hence the second limit of 500 characters.
  const shown = start.slice(0, 500).trimEnd();
  // White space cut from the end does not count as shortened. Twelve lines of "ls" give ten lines
  // of 29 characters out of 35, so the ellipsis is added.
  return shown.length < text.trimEnd().length ? `${shown}…` : shown;
}
