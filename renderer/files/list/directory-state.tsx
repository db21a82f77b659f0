import { CircleAlert, FolderOpen, type LucideIcon, Search, ServerOff } from "lucide-react";
import { ContentState } from "../../kit/content-state.tsx";
import { useLoadStore } from "../../remote-fs/load-store.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { listingKey } from "../../state/remote-files.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { type PlainTextKey, useText } from "../../texts/index.ts";
import { useSearchStore } from "../search.ts";
import { getSftpDirectoryContentKind, type SftpDirectoryContentKind } from "./content-kind.ts";

export function useDirectoryState(sessionId: string, path: string, fileCount: number) {
  const key = listingKey(sessionId, path);
  const isLoading = useLoadStore((state) => state.loadingDirectories.has(key));
  const failure = useLoadStore((state) => state.directoryLoadErrors.get(key));
  const hasSearchResults = useSearchStore((state) => state.searchResults !== null);
  const kind = getSftpDirectoryContentKind({
    connectionStatus: useConnectionStore((state) => state.sessions.get(sessionId)?.status),
    hasCachedDirectory: useSftpStore((state) => state.fileCache.has(key)),
    fileCount,
    isLoading,
    hasLoadError: failure !== undefined,
    isSearching: useSearchStore((state) => state.searchLoading),
    hasSearchResults,
  });
  return { kind, isLoading, failure, hasSearchResults };
}

const PLACEHOLDERS: Record<SftpDirectoryContentKind, { icon?: LucideIcon; title: PlainTextKey }> = {
  connecting: { title: "sftp.stateConnecting" },
  disconnected: { icon: ServerOff, title: "sftp.stateDisconnected" },
  loading: { title: "sftp.stateLoading" },
  error: { icon: CircleAlert, title: "sftp.stateError" },
  empty: { icon: FolderOpen, title: "sftp.stateEmpty" },
  searching: { icon: Search, title: "sftp.stateSearching" },
  "search-empty": { icon: Search, title: "sftp.stateNoMatch" },
};

/** Says why the list has no rows. */
export function DirectoryPlaceholder(props: { kind: SftpDirectoryContentKind; path: string; failure?: string }) {
  const { kind, path, failure } = props;
  const t = useText();
  const { icon, title } = PLACEHOLDERS[kind];
  const details: Partial<Record<SftpDirectoryContentKind, string>> = {
    disconnected: t("sftp.stateDisconnectedDetail"),
    loading: path,
    error: `${path}\n${failure}`,
  };
  return (
    <div className="file-list__placeholder" role="status">
      <ContentState icon={icon} title={t(title)} detail={details[kind]} />
    </div>
  );
}
