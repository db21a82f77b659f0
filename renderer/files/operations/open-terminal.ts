import { shellQuote } from "../../../bridge/shell-quote.ts";
import { isConnected } from "../../remote-fs/active-session.ts";
import { notify } from "../../state/notify.ts";
import { sendCommandLine } from "../../terminal/sent-text.ts";
import { focusTerminalInFront } from "../../terminal/terminal-cache.ts";
import { setTerminalCwd } from "../../terminal/working-directory.ts";
import { t } from "../../texts/index.ts";

/** Ctrl+E and Ctrl+U: a half-typed command would take the `cd` for its arguments, and `rm -r` the directory with it. */
const CLEAR_LINE = "\x05\x15";

/** Types a `cd` into the session's terminal. */
export function openTerminalHere(sessionId: string, directory: string): void {
  if (!isConnected(sessionId)) {
    notify("error", t("sftp.openTerminalNotConnected"));
  } else if (/\p{Cc}/u.test(directory)) {
    // The terminal acts on Ctrl+U or Ctrl+C before the shell sees any quotes, and the rest would run as a command.
    notify("error", t("sftp.openTerminalUnsafePath"));
  } else {
    sendCommandLine(sessionId, `cd ${shellQuote(directory)}`, CLEAR_LINE);
    setTerminalCwd(sessionId, directory);
    focusTerminalInFront();
  }
}
