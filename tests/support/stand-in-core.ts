import type { ChannelName, EventChannel, EventPayload } from "../../bridge/catalogue.ts";
import { defaultSchemes } from "../../bridge/records/color-schemes.ts";
import type { CommandHistoryEntry } from "../../bridge/records/command-history.ts";
import type { ConnectionConfig, ConnectionFolder } from "../../bridge/records/connections.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import type { SshSessionStatus } from "../../bridge/records/sessions.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import type { VaultStatus } from "../../bridge/records/vault.ts";
import type { CoreMessage, PageMessage } from "../../bridge/wire.ts";

type Handler = (...args: never[]) => unknown;

const UNLOCKED: VaultStatus = {
  configured: true,
  unlocked: true,
  autoUnlockAvailable: true,
  portableRecoveryAvailable: false,
  deviceCount: 1,
};

/**
 * The core as a page sees it, with everything in memory: for tests of what happens in a window. `calls` holds what the
 * page asked for; a test answers a channel in its own way through `handlers`, and plays the core's events with `emit`.
 */
export class StandInCore {
  settings: AppSettings = { ...structuredClone(DEFAULT_SETTINGS), lastSeenVersion: "0.1.0" };
  connections: ConnectionConfig[] = [];
  folders: ConnectionFolder[] = [];
  history: CommandHistoryEntry[] = [];
  vault: VaultStatus = { ...UNLOCKED };
  /** The sessions that the window owns. */
  sessions = new Map<string, SshSessionStatus>();
  calls: [channel: string, ...args: unknown[]][] = [];
  send: (text: string) => void = () => {};

  handlers: Partial<Record<ChannelName, Handler>> = {
    "store:get-settings": () => this.settings,
    "store:save-settings": (settings: AppSettings) => {
      this.settings = settings;
    },
    "store:get-color-schemes": () => defaultSchemes,
    "store:get-connections": () => this.connections,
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
    "system:get-app-version": () => "0.1.0",
    "window:is-maximized": () => false,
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

  /** What the page said, as JSON text. */
  async receive(text: string): Promise<void> {
    const [id, channel, args]: PageMessage = JSON.parse(text);
    this.calls.push([channel, ...args]);
    const answer = (message: CoreMessage) => id > 0 && this.send(JSON.stringify(message));
    try {
      const handler = this.handlers[channel as ChannelName] as ((...args: unknown[]) => unknown) | undefined;
      answer([id, true, await handler?.(...args)]);
    } catch (error) {
      answer([id, false, (error as Error).message]);
    }
  }

  emit<Channel extends EventChannel>(channel: Channel, ...payload: EventPayload<Channel>): void {
    this.send(JSON.stringify([channel, payload] satisfies CoreMessage));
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
