import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { Scope } from "./ssh-server.ts";
import { openStoredData } from "./stored-data.ts";
import { waitUntil } from "./wait.ts";

/** The core's sessions and forwards behind their channels, with real workers. A process has one of them. */
export async function startSshCore(scope: Scope, directory?: string) {
  const data = await openStoredData(directory);
  data.registerHandlers();
  const { sshManager } = await import("../../main/ssh/manager.ts");
  const { registerSshIpcHandlers } = await import("../../main/ssh/session-handlers.ts");
  const { registerTunnelIpcHandlers } = await import("../../main/ssh/tunnels/tunnel-handlers.ts");
  registerSshIpcHandlers();
  registerTunnelIpcHandlers();
  scope.after(async () => {
    await Promise.all(sshManager.getSessionIds().map(sshManager.disconnect));
    await (await import("../../main/utils/json-file.ts")).allFilesWritten();
    data.remove();
  });
  const openPage = (test: Scope, query = "", { isAttached = true } = {}) => {
    const page = new TerminalPage(data.openBridgedPage({ query, isAttached }));
    test.after(() => page.bridged.close());
    return page;
  };
  return { ...data, sshManager, openPage };
}

type BridgedPage = ReturnType<Awaited<ReturnType<typeof openStoredData>>["openBridgedPage"]>;

/** A page that records what becomes of its sessions. */
export class TerminalPage {
  readonly zyravik: BridgedPage["zyravik"];
  readonly bridged: BridgedPage;
  /** In the order in which they came: "connected", "retrying 1", "closed remote_exit", "error …", "output …". */
  readonly events = new Map<string, string[]>();
  /** What the page does with a session's text takes until this completes. */
  readonly work = new Map<string, Promise<void>>();
  readonly #output = new Map<string, string[]>();

  constructor(bridged: BridgedPage) {
    this.bridged = bridged;
    this.zyravik = bridged.zyravik;
    const { ssh } = this.zyravik;
    const note = (sessionId: string, text: string) =>
      this.events.set(sessionId, [...(this.events.get(sessionId) ?? []), text]);
    ssh.onConnected((id) => note(id, "connected"));
    ssh.onFilesOnly((id) => note(id, "files only"));
    ssh.onRetrying((id, { attempts }) => note(id, `retrying ${attempts}`));
    ssh.onClosed((id, { reason, description }) => note(id, `closed ${reason}${description ? ` ${description}` : ""}`));
    ssh.onError((id, text) => note(id, `error ${text}`));
    ssh.onHostKeyVerify((id, { host, port }) => note(id, `host key of ${host}:${port}`));
    ssh.onData((id, text) => {
      this.piecesOf(id).push(text);
      return this.work.get(id);
    });
  }

  async connect(config: ConnectionConfig): Promise<TerminalSession> {
    const session = this.session(await this.zyravik.ssh.connect(config));
    await session.waitForEvent("connected");
    return session;
  }

  session = (sessionId: string): TerminalSession => new TerminalSession(this, sessionId);

  /** All that the session has printed, as it came. */
  piecesOf(sessionId: string): string[] {
    const pieces = this.#output.get(sessionId) ?? [];
    this.#output.set(sessionId, pieces);
    return pieces;
  }
}

export class TerminalSession {
  readonly id: string;
  readonly #page: TerminalPage;

  constructor(page: TerminalPage, id: string) {
    this.#page = page;
    this.id = id;
  }

  get events(): string[] {
    return this.#page.events.get(this.id) ?? [];
  }

  get output(): string {
    return this.#page.piecesOf(this.id).join("");
  }

  type(text: string): void {
    this.#page.zyravik.ssh.write(this.id, text);
  }

  async shows(text: string | RegExp): Promise<void> {
    const pieces = this.#page.piecesOf(this.id);
    let seen = 0;
    let shown = "";
    await waitUntil(() => {
      // In a flood, to search all of it every time would take longer than the flood.
      shown = shown.slice(-4096) + pieces.slice(seen).join("");
      seen = pieces.length;
      return typeof text === "string" ? shown.includes(text) : text.test(shown);
    });
  }

  /** Waits for an event, the `count`th of its kind. */
  async waitForEvent(event: string, count = 1): Promise<void> {
    await waitUntil(() => this.events.filter((item) => item.startsWith(event)).length >= count);
  }
}
