import { captureTerminalCwd } from "../terminal/working-directory.ts";
import { t } from "../texts/index.ts";
import { getCurrentPath } from "./active-session.ts";
import { resolvePath } from "./paths.ts";

/**
 * The absolute path that the user means. A relative one starts at the directory that is shown, and "~" is the home
 * directory, as in the terminal: there, a folder of that name could only be removed at the risk of losing the home.
 */
export function resolveTypedPath(sessionId: string, typed: string): string {
  const text = typed.trim();
  if (!/^~(\/|$)/.test(text)) return resolvePath(getCurrentPath(sessionId), text);
  const { home } = captureTerminalCwd(sessionId);
  if (!home) throw new Error(t("sftp.homeUnknown"));
  return resolvePath(home, text.slice(2));
}
