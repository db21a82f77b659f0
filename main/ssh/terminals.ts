import type { TerminalSize } from "./protocol.ts";
import { post, type SessionLink, type SessionTable } from "./session-table.ts";

/**
 * After a window has been moved, the sessions are resumed one after another at this interval, so that their held output
 * does not arrive all at once.
 */
const RESUME_STEP_MS = 40;

/** The input, size and flow control of the sessions' terminals. */
export function createTerminals(table: SessionTable) {
  /** The latest size of each session's terminal, for the next shell that is opened. */
  const sizes = new Map<string, TerminalSize>();
  const heldSessions = new Set<string>();
  const pausedWorkers = new WeakSet<SessionLink>();
  const resumeTimers = new Set<NodeJS.Timeout>();
  let isEverySessionHeld = false;

  /**
   * Output can be held for several reasons at a time. The first one pauses the worker, and the end of the last one
   * resumes it.
   */
  function applyHold(link: SessionLink): void {
    const shouldPause = isEverySessionHeld || heldSessions.has(link.sessionId);
    if (shouldPause === pausedWorkers.has(link) || !table.isCurrent(link)) return;
    if (shouldPause) pausedWorkers.add(link);
    else pausedWorkers.delete(link);
    post(link, { type: shouldPause ? "pause-data" : "resume-data" });
  }

  const connectedSessions = () => table.all().filter(({ status }) => status === "connected");
  function cancelResumes(): void {
    for (const timer of resumeTimers) clearTimeout(timer);
    resumeTimers.clear();
  }

  return {
    operations: {
      /** Ignored unless the session is connected, because input for one shell must not reach the next. */
      write(sessionId: string, data: string, isAnswer?: boolean): void {
        const link = table.get(sessionId);
        if (link?.status !== "connected") return;
        if (!isAnswer) link.shell.setReady();
        post(link, { type: "write", data, isAnswer });
      },

      resize(sessionId: string, cols: number, rows: number): void {
        sizes.set(sessionId, { cols, rows });
        const link = table.get(sessionId);
        if (link) post(link, { type: "resize", cols, rows });
      },

      terminalSize: (sessionId: string): TerminalSize | undefined => sizes.get(sessionId),

      /** Holds or releases the output of one session, for a reader that is slower than the server. */
      holdOutput(sessionId: string, isHeld: boolean): void {
        if (isHeld) heldSessions.add(sessionId);
        else heldSessions.delete(sessionId);
        const link = table.get(sessionId);
        if (link) applyHold(link);
      },

      pauseAllData(): void {
        cancelResumes();
        isEverySessionHeld = true;
        for (const link of connectedSessions()) applyHold(link);
      },

      resumeAllData(): void {
        cancelResumes();
        isEverySessionHeld = false;
        for (const [position, link] of connectedSessions().entries()) {
          const timer = setTimeout(() => {
            resumeTimers.delete(timer);
            applyHold(link);
          }, position * RESUME_STEP_MS);
          resumeTimers.add(timer);
        }
      },
    },

    /** Call this before the shell opens. */
    prepare(link: SessionLink): void {
      const size = sizes.get(link.sessionId);
      if (size) post(link, { type: "resize", ...size });
    },
    applyHold,
    forget(sessionId: string): void {
      sizes.delete(sessionId);
      heldSessions.delete(sessionId);
    },
  };
}
