import { z } from "zod";
import { ownedSession } from "../../bridge/catalogue/declare.ts";
import { CATALOGUE, type ChannelName, type EventChannel, type EventPayload } from "../../bridge/catalogue.ts";
import { kindOf, sentenceOf } from "../../bridge/error-kinds.ts";
import { defaultSchemes } from "../../bridge/records/color-schemes.ts";
import type { CommandHistoryEntry } from "../../bridge/records/command-history.ts";
import type { ConnectionConfig, ConnectionFolder } from "../../bridge/records/connections.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import { parse } from "../../bridge/records/rules.ts";
import type { WorkAction, WorkItem } from "../../bridge/records/server-work.ts";
import type { SshSessionStatus } from "../../bridge/records/sessions.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import type { VaultStatus } from "../../bridge/records/vault.ts";
import { ANNOUNCED_EVENTS, type CoreMessage, encodeEvent, FLOOD_EVENT, type PageMessage } from "../../bridge/wire.ts";

type Handler = (...args: never[]) => unknown;

const UNLOCKED: VaultStatus = {
  configured: true,
  unlocked: true,
  keyRing: "open",
  autoUnlockAvailable: true,
  portableRecoveryAvailable: false,
  deviceCount: 1,
};

/**
 * The core as a page sees it, with everything in memory: for tests of what happens in a window. `calls` holds what the
 * page asked for; a test answers a channel in its own way through `handlers`, and plays the core's events with `emit`.
 *
 * The test fails when the page uses a channel that does not exist, passes arguments that the catalogue's schemas
 * reject, or makes a request that has no handler. A handler that throws only plays a failure for the page.
 */
export class StandInCore {
  settings: AppSettings = { ...structuredClone(DEFAULT_SETTINGS), lastSeenVersion: "0.1.0" };
  connections: ConnectionConfig[] = [];
  folders: ConnectionFolder[] = [];
  history: CommandHistoryEntry[] = [];
  /** The page's copy of what was typed into its open dialogs. */
  dialogs = "";
  vault: VaultStatus = { ...UNLOCKED };
  /** The sessions that the window owns. */
  sessions = new Map<string, SshSessionStatus>();
  calls: [channel: string, ...args: unknown[]][] = [];
  send: (text: string) => void = () => {};

  /** Fails the test: the page may well catch the rejection that it gets. */
  onViolation = (error: Error): void => {
    queueMicrotask(() => {
      throw error;
    });
  };

  /** The answers of an idle core. A request that the workbench makes on its own, in any test, gets a line here. */
  handlers: Partial<Record<ChannelName, Handler>> = {
    "store:get-settings": () => this.settings,
    "store:save-settings": (settings: AppSettings) => {
      this.settings = settings;
    },
    "store:get-color-schemes": () => defaultSchemes,
    "store:get-connections": () => this.connections,
    "store:save-connection": (saved: ConnectionConfig) => {
      const index = this.connections.findIndex(({ id }) => id === saved.id);
      this.connections = index < 0 ? [...this.connections, saved] : this.connections.with(index, saved);
    },
    "store:get-folders": () => this.folders,
    "store:get-quick-cmds": () => [],
    "store:get-quick-cmd-groups": () => [],
    "store:get-connection-trash": () => [],
    "store:get-command-history": () => this.history,
    "store:append-command-history": (entries: CommandHistoryEntry[]) =>
      this.#changeHistory([...this.history, ...entries]),
    "store:remove-command-history": (command: string) =>
      this.#changeHistory(this.history.filter(({ cmd }) => cmd !== command)),
    "store:clear-command-history": () => this.#changeHistory([]),
    "sftp:claim-target": () => true,
    "sftp:stat": () => ({ type: "directory" }),
    "system:get-app-version": () => "0.1.0",
    "system:clipboard-write": () => {},
    "system:get-bg-path": () => "/backgrounds",
    "updater:get-service": () => ({ hasUpdateService: false, hasFeedbackService: false, website: "" }),
    "updater:get-failure": () => null,
    "window:is-maximized": () => false,
    "window:respond-close-request": () => {},
    "vault:status": () => this.vault,
    "vault:setup-auto": () => {
      this.vault = { ...UNLOCKED };
    },
    "ssh:connect": () => {
      const id = crypto.randomUUID();
      this.sessions.set(id, "connecting");
      return id;
    },
    "ssh:reconnect": (sessionId: string) => {
      this.sessions.set(sessionId, "connecting");
      return sessionId;
    },
    "ssh:disconnect": (sessionId: string) => void this.sessions.delete(sessionId),
    "ssh:exec": () => "",
    "sftp:active-transfers": () => [],
    "sftp:resume-query": () => [],
    /** All work succeeds at once. */
    "sftp:work-begin": (sessionId: string, id: string, action: WorkAction, items: WorkItem[]) => {
      const result = { succeeded: items, failed: [], remarks: [], isStopped: false };
      const work = { id, action, first: items[0] as WorkItem, count: items.length, done: items.length, result };
      this.emit("sftp:work", sessionId, { works: [work], remarks: [], pending: [] });
    },
    "sftp:list": () => [],
    "sftp:list-stream": () => ({ ok: true }),
    "system:hold-sessions": () => {},
    "system:keep-tab": () => {},
    "sftp:send-text-part": () => {},
    "system:keep-dialogs": (dialogs: string) => {
      this.dialogs = dialogs;
    },
    "system:fetch-dialogs": () => this.dialogs,
    "system:fetch-kept-tab": () => ({ terminalBuffer: "", isTerminalWhole: false }),
    "ssh:reattach": (sessionId: string) => {
      const status = this.sessions.get(sessionId);
      if (!status) throw new Error("Session cannot be claimed by this window");
      return status;
    },
  };

  #changeHistory(entries: CommandHistoryEntry[]): void {
    this.history = entries;
    this.emit("store:command-history-changed", entries);
  }

  /** Handles a message of the page, given as JSON text. */
  async receive(text: string): Promise<void> {
    const [id, channel, args]: PageMessage = JSON.parse(text);
    this.calls.push([channel, ...args]);
    const answer = (message: CoreMessage) => id > 0 && this.send(JSON.stringify(message));
    try {
      // A refusal too must come after the page has begun to wait for it.
      const result = await Promise.try(() => this.#dispatch(id > 0, channel, args));
      answer(result === undefined ? [id, true] : [id, true, result]);
    } catch (error) {
      answer([id, false, { error: (error as Error).message, kind: kindOf(error), sentence: sentenceOf(error) }]);
    }
  }

  #dispatch(isRequest: boolean, channel: string, args: unknown[]): unknown {
    const handler = this.handlers[channel as ChannelName];
    let checked: unknown[];
    try {
      checked = schemasOf(channel, isRequest).map((schema, index) => parse(schema, args[index]));
      if (isRequest && !handler) throw new Error("No handler answers this request; add one to `core.handlers`");
    } catch (error) {
      const call = `${channel} ${JSON.stringify(args).slice(0, 500)}`;
      this.onViolation(new Error(`The stand-in core refused ${call}: ${(error as Error).message}`));
      throw error;
    }
    return handler?.(...(checked as never[]));
  }

  emit<Channel extends EventChannel>(channel: Channel, ...payload: EventPayload<Channel>): void {
    this.send(encodeEvent(channel, payload));
  }

  /** Reports a session's connection as the real core does. */
  connected(sessionId: string): void {
    this.sessions.set(sessionId, "connected");
    this.emit("ssh:connected", sessionId);
  }

  callsOf(channel: ChannelName): unknown[][] {
    return this.calls.filter(([called]) => called === channel).map(([, ...args]) => args);
  }
}

function schemasOf(channel: string, isRequest: boolean): readonly z.ZodType[] {
  const entry = Object.values(CATALOGUE).find(({ name }) => name === channel);
  if (entry && entry.kind !== "event" && isRequest === (entry.kind === "request")) return entry.args;
  if (!isRequest && channel === FLOOD_EVENT) return [ownedSession, z.int().min(0)];
  if (!isRequest && ANNOUNCED_EVENTS.some((name) => name === channel)) return [z.boolean()];
  throw new Error(`The catalogue has no such ${isRequest ? "request" : "message"}`);
}
