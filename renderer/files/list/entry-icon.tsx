import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { SystemFileIcon } from "../../remote-fs/file-icon.tsx";

/** The name of a link says nothing of what it leads to, so it has the plain icon. */
export function EntryIcon({ entry: { name, type } }: { entry: RemoteFileEntry }) {
  return <SystemFileIcon name={type === "symlink" ? undefined : name} isDirectory={type === "directory"} />;
}
