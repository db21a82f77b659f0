import type { Unsubscribe } from "../../bridge/catalogue.ts";
import { coreFailure, errorFrom } from "../../bridge/error-kinds.ts";
import { type MessageRoutes, post, type SessionTable } from "./session-table.ts";
import type { SessionStreams } from "./streams.ts";

const OPEN_TIMEOUT_MS = 15_000;

type OnText = (text: string) => void;

/**
 * The two channels of a session's monitor: one for the live figures, which arrive as frames, and one for the processes.
 */
export function createMonitorChannels(table: SessionTable, streams: SessionStreams) {
  const frameCallbacks = new Map<string, OnText>();
  const frameCloseCallbacks = new Map<string, () => void>();
  const processCallbacks = new Map<string, OnText>();
  /** The latest opening of each session, until it is closed. */
  const openings = { shell: new Map<string, symbol>(), process: new Map<string, symbol>() };
  const interrupted = { shell: new Set<string>(), process: new Set<string>() };
  const noteInterruption = (kind: "shell" | "process", sessionId: string, isInterrupted: boolean) =>
    void interrupted[kind][isInterrupted ? "add" : "delete"](sessionId);

  function subscribe<Callback>(callbacks: Map<string, Callback>, sessionId: string, callback: Callback): Unsubscribe {
    callbacks.set(sessionId, callback);
    return () => {
      if (callbacks.get(sessionId) === callback) callbacks.delete(sessionId);
    };
  }

  async function open(sessionId: string, kind: "shell" | "process", cmd: string): Promise<void> {
    const opening = Symbol(cmd);
    openings[kind].set(sessionId, opening);
    const link = await table.requireShell(sessionId);
    if (openings[kind].get(sessionId) !== opening) throw new Error("The monitor was closed before it opened");
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    const fail = (error: Error) => finish(() => reject(error));
    const timer = setTimeout(() => {
      post(link, { type: `monitor-${kind}-close` }); // The channel may still open later.
      fail(coreFailure("monitor {} 打开超时", { values: [kind], kind: "timeout" }));
    }, OPEN_TIMEOUT_MS);
    const id = streams.open(link, {
      handle(message) {
        if (message.type === `monitor-${kind}-ready`) finish(resolve);
        else if ("error" in message) fail(errorFrom(message));
      },
      fail,
    });
    const finish = (settle: () => void) => {
      clearTimeout(timer);
      streams.end(id);
      settle();
    };
    post(link, { type: `monitor-${kind}-open`, id, cmd });
    return promise;
  }

  const close = (sessionId: string, kind: "shell" | "process") => {
    openings[kind].delete(sessionId);
    const link = table.get(sessionId);
    if (link) post(link, { type: `monitor-${kind}-close` });
  };

  const operations = {
    monitorShellOpen: (sessionId: string, cmd: string) => open(sessionId, "shell", cmd),
    monitorProcessOpen: (sessionId: string, cmd: string) => open(sessionId, "process", cmd),
    monitorShellClose: (sessionId: string) => close(sessionId, "shell"),
    monitorProcessClose: (sessionId: string) => close(sessionId, "process"),
    /**
     * Whether the monitor has to wait for its channel: because the terminal shows no shell yet, or because the server
     * allows only a few channels.
     */
    isMonitorInterrupted: (sessionId: string, kind: "shell" | "process"): boolean =>
      interrupted[kind].has(sessionId) || table.get(sessionId)?.shell.isReady === false,

    /** Each session has one callback of each kind. A new one replaces it. */
    onMonitorShellData: (sessionId: string, callback: OnText): Unsubscribe =>
      table.get(sessionId) ? subscribe(frameCallbacks, sessionId, callback) : () => {},
    onMonitorProcessData: (sessionId: string, callback: OnText): Unsubscribe =>
      table.get(sessionId) ? subscribe(processCallbacks, sessionId, callback) : () => {},
    onMonitorShellClose: (sessionId: string, callback: () => void): Unsubscribe =>
      subscribe(frameCloseCallbacks, sessionId, callback),
  };

  const routes = {
    "monitor-shell-data": ({ data }, { sessionId }) => frameCallbacks.get(sessionId)?.(data),
    "monitor-shell-close": (_, { sessionId }) => frameCloseCallbacks.get(sessionId)?.(),
    "monitor-process-data": ({ data }, { sessionId }) => processCallbacks.get(sessionId)?.(data),
    "monitor-process-close": () => {},
    "monitor-shell-interrupted": ({ isInterrupted }, { sessionId }) =>
      noteInterruption("shell", sessionId, isInterrupted),
    "monitor-process-interrupted": ({ isInterrupted }, { sessionId }) =>
      noteInterruption("process", sessionId, isInterrupted),
  } satisfies Partial<MessageRoutes>;

  return {
    operations,
    routes,
    /** Call this when a link is lost. The monitor of the next link registers a new frame callback. */
    dropLink(sessionId: string) {
      frameCallbacks.delete(sessionId);
      for (const { shell, process } of [interrupted, openings]) {
        shell.delete(sessionId);
        process.delete(sessionId);
      }
    },
    dropSession(sessionId: string) {
      for (const callbacks of [frameCallbacks, frameCloseCallbacks, processCallbacks]) callbacks.delete(sessionId);
    },
  };
}
