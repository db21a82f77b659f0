import { replaceBytes } from "../../../bridge/remote-names.ts";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { isConnected } from "../../remote-fs/active-session.ts";
import { notify } from "../../state/notify.ts";
import { sendCommandLine } from "../../terminal/sent-text.ts";
import { focusTerminalInFront, terminalInstanceMap } from "../../terminal/terminal-cache.ts";
import { t } from "../../texts/index.ts";
import { ask } from "./questions.ts";

/** Ctrl+E and Ctrl+U: a half-typed command would take the `cd` for its arguments, and `rm -r` the directory with it. */
const CLEAR_LINE = "\x05\x15";

/** True for an editor or a pager, but also for a terminal multiplexer, in which a shell may well be waiting. */
const isFilledByProgram = (sessionId: string): boolean =>
  terminalInstanceMap.get(sessionId)?.widget.buffer.active.type === "alternate";

const typeIntoProgram = () => ({
  title: t("sftp.openTerminalHere"),
  message: t("sftp.openTerminalInProgram"),
  confirmText: t("sftp.openTerminalSend"),
  startsOnCancel: true,
});

/** Types a `cd` into the session's terminal. An editor there would take it for text, and other programs for commands. */
export async function openTerminalHere(sessionId: string, directory: string): Promise<void> {
  if (!isConnected(sessionId)) {
    notify("error", t("sftp.openTerminalNotConnected"));
  } else if (/\p{Cc}/u.test(directory)) {
    // The terminal acts on Ctrl+U or Ctrl+C before the shell sees any quotes, and the rest would run as a command.
    notify("error", t("sftp.openTerminalUnsafePath"));
  } else if (!isFilledByProgram(sessionId) || (await ask.confirm(typeIntoProgram()))) {
    const word = replaceBytes(shellQuote(directory), (byte) => `'"$(printf '\\${byte.toString(8)}')"'`);
    sendCommandLine(sessionId, `cd ${word}`, CLEAR_LINE);
    focusTerminalInFront();
  }
}
