import { readableNames } from "../../bridge/remote-names.ts";
import { captureTerminalCwd } from "../terminal/working-directory.ts";
import { t } from "../texts/index.ts";
import { getCurrentPath } from "./active-session.ts";
import { getSftpAncestorPaths, isInside, resolvePath } from "./paths.ts";

/**
 * The absolute path that the user means. A relative one starts at the directory that is shown, and "~" is the home
 * directory, as in the terminal: there, a folder of that name could only be removed at the risk of losing the home.
 */
export function resolveTypedPath(sessionId: string, typed: string): string {
  const text = typed.trim();
  const currentPath = getCurrentPath(sessionId);
  if (!/^~(\/|$)/.test(text)) return withKnownNames(currentPath, resolvePath(currentPath, text));
  const { home } = captureTerminalCwd(sessionId);
  if (!home) throw new Error(t("sftp.homeUnknown"));
  return resolvePath(home, text.slice(2));
}

/** What is typed begins with the directory that is shown, or one above it, as people read their names. */
function withKnownNames(currentPath: string, typed: string): string {
  const known = [currentPath, ...getSftpAncestorPaths(currentPath).reverse()];
  const start = known.find((path) => readableNames(path) === typed || isInside(typed, readableNames(path))) ?? "";
  return start + typed.slice(readableNames(start).length);
}
