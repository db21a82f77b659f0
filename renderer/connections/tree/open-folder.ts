import { useConnectionStore } from "../../state/connection-store.ts";
import { getConnectionFolderAncestors } from "./tree-order.ts";

/** Opens a folder and those around it, so that what lies in it is shown. */
export function openFolder(id: string | undefined): void {
  const { folders, expandedFolderIds, setExpandedFolderIds } = useConnectionStore.getState();
  const closed = getConnectionFolderAncestors(folders, id).filter((folderId) => !expandedFolderIds.includes(folderId));
  if (closed.length > 0) setExpandedFolderIds([...expandedFolderIds, ...closed]);
}
