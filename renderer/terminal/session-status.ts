import type { Terminal } from "@xterm/xterm";
import { useConnectionStore } from "../state/connection-store.ts";
import type { SessionEntry } from "../state/sessions.ts";
import { getTerminalStatusSignature, renderTerminalStatus } from "./status-lines.ts";
import { initializeTerminalCwd } from "./working-directory.ts";
import type { TerminalWriteScheduler } from "./write-scheduler.ts";

const LEAVE_ALTERNATE_SCREEN = "\x1b[?1049l";
/** The mouse to the user, and every other mode, the colours and the scrolling range to their start. */
const RESET_MODES = "\x1b[?1000l\x1b[?1002l\x1b[?1003l\x1b[?1006l\x1b[!p";

/** Prints each change of the session in its terminal, in its place among the output. The function returned ends that. */
export function followSessionStatus(sessionId: string, terminal: Terminal, output: TerminalWriteScheduler): () => void {
  let shown: { signature: string; status: SessionEntry["status"] } | undefined;

  function follow(session: SessionEntry | undefined): void {
    if (!session) return;
    const signature = getTerminalStatusSignature(session);
    if (signature === shown?.signature) return;
    const previousStatus = shown?.status;
    shown = { signature, status: session.status };
    if (previousStatus === "connected") void output.run(() => resetModes(terminal));
    void output.run(() => renderTerminalStatus(terminal, session, previousStatus));
    // A session that came from another window brings its directory along; it has no time of connecting here.
    const isNewShell = session.status === "connected" && session.connectedAt !== 0;
    if (isNewShell) void initializeTerminalCwd(sessionId);
  }

  follow(useConnectionStore.getState().sessions.get(sessionId));
  return useConnectionStore.subscribe(({ sessions }) => follow(sessions.get(sessionId)));
}

/** A full-screen program whose shell has gone can no longer do this itself. */
function resetModes(terminal: Terminal): void {
  terminal.write(terminal.buffer.active.type === "alternate" ? LEAVE_ALTERNATE_SCREEN + RESET_MODES : RESET_MODES);
}
