import { ROOT_CONTAINER, type TreeNode } from "./tree-order.ts";
import type { FoundNodes } from "./tree-search.ts";
import type { NameEdit, NewFolderPlace } from "./tree-store.ts";

/** One line of the tree as it is shown. */
export type TreeRow = (TreeNode | NewFolderPlace) & {
  /** 0 at the top level. */
  depth: number;
  /** From 1, among the `siblingCount` rows that are shown in the same folder. */
  position: number;
  siblingCount: number;
};

export interface ShownTree {
  openFolderIds: ReadonlySet<string>;
  /** While something is searched: only what was found is shown, and all of it. */
  found: FoundNodes | undefined;
  nameEdit: NameEdit | undefined;
}

/** The rows from top to bottom. */
export function listRows(containers: ReadonlyMap<string, TreeNode[]>, shown: ShownTree): TreeRow[] {
  const { openFolderIds, found, nameEdit } = shown;
  const isShown = ({ kind, value }: TreeNode) =>
    !found || (kind === "folder" ? found.folderIds : found.connectionIds).has(value.id);
  const rows: TreeRow[] = [];

  const addRows = (container: string, depth: number) => {
    const items: (TreeNode | NewFolderPlace)[] = (containers.get(container) ?? []).filter(isShown);
    if (nameEdit?.kind === "new-folder" && (nameEdit.parentId ?? ROOT_CONTAINER) === container) {
      items.push(nameEdit);
    }
    for (const [index, item] of items.entries()) {
      rows.push({ ...item, depth, position: index + 1, siblingCount: items.length });
      if (item.kind === "folder" && (found || openFolderIds.has(item.value.id))) addRows(item.value.id, depth + 1);
    }
  };
  addRows(ROOT_CONTAINER, 0);
  return rows;
}
