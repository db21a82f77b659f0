import type { SessionEntry } from "../../state/sessions.ts";

/** What the list shows in place of rows. */
export type SftpDirectoryContentKind =
  "connecting" | "disconnected" | "error" | "searching" | "search-empty" | "loading" | "empty";

/** Returns null when the rows are shown. */
export function getSftpDirectoryContentKind(input: {
  connectionStatus: SessionEntry["status"] | undefined;
  hasCachedDirectory: boolean;
  fileCount: number;
  isLoading: boolean;
  hasLoadError: boolean;
  isSearching: boolean;
  hasSearchResults: boolean;
}): SftpDirectoryContentKind | null {
  if (input.connectionStatus === "connecting") return "connecting";
  if (input.connectionStatus !== "connected") return "disconnected";
  if (input.hasLoadError) return "error";
  if (input.fileCount > 0) return null;
  if (input.isSearching) return "searching";
  if (input.hasSearchResults) return "search-empty";
  return input.isLoading || !input.hasCachedDirectory ? "loading" : "empty";
}
