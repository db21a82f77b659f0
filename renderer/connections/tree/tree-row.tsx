/*
 * Draws one row of the connection tree: the field for a new folder, a folder, or a connection,
 * with a name field inside the latter two while they are renamed. What the row shows comes in as
 * props, and `memo` skips a render when they are unchanged. Typed names go to the tree actions,
 * and clearing `nameEdit` in the tree store ends the editing.
 */
import { ChevronRight, Folder } from "lucide-react";
import { type CSSProperties, memo } from "react";
import { joinClasses } from "../../kit/join-classes.ts";
import { NameField } from "../../kit/name-field.tsx";
import { useText } from "../../texts/index.ts";
import { ConnectionIcon } from "../connection-icon.tsx";
import { createFolder, renameNode } from "./tree-actions.ts";
import type { TreeRow } from "./tree-rows.ts";
import type { Tree } from "./tree-store.ts";

interface TreeRowViewProps {
  tree: Tree;
  row: TreeRow;
  /**
   * Counted over the rows, not within a folder; striping, placing and `data-index` all use it.
   */
  index: number;
  /** Of a folder. */
  isOpen: boolean;
  isSelected: boolean;
  /** It was chosen last, and has been taken out of the selection since. */
  isCurrent: boolean;
  /** Its menu is open, or it is being dragged. */
  isHeld: boolean;
  isDropTarget: boolean;
  isRenamed: boolean;
}

export const TreeRowView = memo(function TreeRowView(props: TreeRowViewProps) {
  const { tree, row, index, isOpen, isSelected, isCurrent, isHeld, isDropTarget, isRenamed } = props;
  const t = useText();
  const endEdit = () => tree.setState({ nameEdit: undefined });
  // The stylesheet reads these as custom properties, which CSSProperties doesn't know, hence the
  // cast.
  const place = { "--place": index, "--depth": row.depth } as CSSProperties;

  // There is no record yet, so this row is no tree item and can't be dragged. Returning here also
  // narrows `row` to a folder or connection below.
  if (row.kind === "new-folder") {
    return (
      <div className="tree-row is-folder" data-index={index} style={place}>
        <ChevronRight className="tree-row__arrow" aria-hidden="true" />
        <Folder aria-hidden="true" />
        <NameField
          placeholder={t(row.parentId ? "connectionTree.inputSubGroupName" : "connectionTree.inputGroupName")}
          mayBeEmpty
          onCancel={endEdit}
          onSubmit={async (name) => {
            // The field stays until the folder is there, which then gets the focus.
            const id = name.trim() && (await createFolder(name.trim(), row));
            // A blank name creates nothing and selects nothing, but still ends the edit.
            if (id) tree.getState().selectFolder(id);
            // While the folder was being created, a rename may have begun elsewhere. Its
            // `nameEdit` has another kind and must not be cleared.
            if (tree.getState().nameEdit?.kind === "new-folder") endEdit();
          }}
        />
      </div>
    );
  }

  const { kind, value } = row;
  const name = isRenamed ? (
    <NameField
      name={value.name}
      placeholder={t(kind === "folder" ? "connectionTree.inputGroupName" : "connectionDialog.validationName")}
      onCancel={endEdit}
      onSubmit={(typed) => {
        // Unlike the field for a new folder, this one closes at once, before the rename is done.
        endEdit();
        void renameNode({ kind, id: value.id }, typed);
      }}
    />
  ) : (
    <span className="tree-row__name" data-tooltip-overflow>
      {value.name}
    </span>
  );
  // Depth counts from 0 but aria levels from 1, so a row in the root has level 1. Connections get
  // no `aria-expanded`, as they can't be opened. Dragging is off during a rename, so the mouse can
  // select text in the field.
  return (
    <div
      role="treeitem"
      tabIndex={0}
      aria-label={
        kind === "folder" ? t("connectionTree.folderAria", { name: value.name }) : `${value.name}，${value.host}`
      }
      aria-level={row.depth + 1}
      aria-posinset={row.position}
      aria-setsize={row.siblingCount}
      aria-selected={isSelected}
      aria-expanded={kind === "folder" ? isOpen : undefined}
      draggable={!isRenamed}
      data-index={index}
      className={joinClasses(
        "tree-row",
        `is-${kind}`,
        index % 2 === 1 && "is-striped",
        isCurrent && "is-current",
        isHeld && "is-held",
        isDropTarget && "is-drop-target",
      )}
      style={place}
    >
      {kind === "folder" ? (
        <>
          <ChevronRight className="tree-row__arrow" aria-hidden="true" />
          <Folder aria-hidden="true" />
          {name}
        </>
      ) : (
        <>
          <span className="tree-row__cell">
            <ConnectionIcon type={value.type} />
            {name}
          </span>
          <span data-tooltip-overflow>{value.host}</span>
          <span className="tree-row__port">{value.port}</span>
          <span data-tooltip-overflow>{value.username}</span>
        </>
      )}
    </div>
  );
});
