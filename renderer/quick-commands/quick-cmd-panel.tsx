/*
 * Loads the quick commands when the panel appears and shows a loading text, an error or the panel
 * itself, depending on the store's `loadState`. `Commands` is rendered only in the ready state and
 * lays out the group tags, the send target and the grid of the open group. Menu and dialogs are
 * rendered beside the panel's element and take their content from the same store, so the parts
 * work together without passing lists to each other.
 */
import { CircleAlert, Zap } from "lucide-react";
import { memo, useEffect } from "react";
import { preloadCodeEditor } from "../kit/code-editor/code-editor.tsx";
import { ContentState } from "../kit/content-state.tsx";
import { useConfirm } from "../kit/question/use-confirm.tsx";
import { type SendMode, useWorkbenchStore } from "../state/workbench-store.ts";
import { useText } from "../texts/index.ts";
import { CommandGrid } from "./command-grid.tsx";
import { cancelExpandGroup } from "./expand-group.ts";
import { GroupTags } from "./group-tags.tsx";
import { commandsIn, UNGROUPED } from "./list-order.ts";
import { PanelDialog } from "./panel-dialog.tsx";
import { openContextMenu, PanelMenu } from "./panel-menu.tsx";
import { openQuickCommands, useQuickCommandStore } from "./quick-command-store.ts";
import { SendTarget } from "./send-target.tsx";
import "./quick-commands.css";

/** The user's own commands, sorted into groups, each sent with one click to where `sendMode` says. */
export const QuickCmdPanel = memo(function QuickCmdPanel({ sendMode }: { sendMode: SendMode }) {
  const t = useText();
  const loadState = useQuickCommandStore((state) => state.loadState);
  // Opening the panel may name groups in the user's language, so it waits until that is known.
  const isLanguageKnown = useWorkbenchStore((state) => state.settingsReady);
  useEffect(() => {
    // What `openQuickCommands` returns becomes the cleanup of the effect, so React calls it when
    // the panel is hidden.
    if (isLanguageKnown) return openQuickCommands();
  }, [isLanguageKnown]);
  // The effect does nothing but return `cancelExpandGroup` as its cleanup, so a pending expansion
  // is cancelled when the panel goes away.
  useEffect(() => cancelExpandGroup, []);

  if (loadState === "ready") return <Commands sendMode={sendMode} />;
  return (
    <div className="quick-commands" aria-busy={loadState === "loading"}>
      {loadState === "loading" ? (
        <p className="quick-commands__loading">{t("quickCmdExt.loading")}</p>
      ) : (
        <ContentState icon={CircleAlert} title={t("quickCmdExt.loadError")} />
      )}
    </div>
  );
});

function Commands({ sendMode }: { sendMode: SendMode }) {
  const t = useText();
  // `confirm` goes to the menu for its delete entries, but its question appears only because
  // `dialog` is rendered below.
  const { confirm, dialog } = useConfirm();
  // The stored id can outlive its group, for example after a deletion, and then counts as no open
  // group. The ungrouped list is open only while it has commands.
  const openGroupId = useQuickCommandStore(({ expandedGroupId: id, commands, groups }) => {
    if (id === UNGROUPED) return commandsIn(id, commands, groups).length > 0 ? id : null;
    return groups.some((group) => group.id === id) ? id : null;
  });
  // While the name of a new group is being typed, the panel does not count as empty, so the hint
  // stays away.
  const isEmpty = useQuickCommandStore(
    ({ commands, groups, inlineNewGroup }) => commands.length === 0 && groups.length === 0 && !inlineNewGroup,
  );
  // Preventing the default of a right button press keeps the focus from moving before the menu
  // opens. A right click on no particular command or group reaches the handler here and opens the
  // panel's own menu.
  return (
    <>
      <div
        role="none"
        className="quick-commands"
        onPointerEnter={preloadCodeEditor}
        onFocus={preloadCodeEditor}
        onMouseDown={(event) => event.button === 2 && event.preventDefault()}
        onContextMenu={(event) => openContextMenu(event, null)}
      >
        <header className="quick-commands__head">
          <GroupTags />
          <SendTarget />
        </header>
        {openGroupId !== null && <CommandGrid groupId={openGroupId} sendMode={sendMode} />}
        {isEmpty && (
          <ContentState icon={Zap} title={t("quickCmd.noCommands")} detail={t("quickCmdExt.emptyPanelHint")} />
        )}
      </div>
      <PanelMenu confirm={confirm} sendMode={sendMode} />
      <PanelDialog sendMode={sendMode} />
      {dialog}
    </>
  );
}
