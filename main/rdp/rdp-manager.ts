import type { ChildProcess } from "node:child_process";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { coreFailure } from "../../bridge/error-kinds.ts";
import { getIpFamily, normalizeHostInput } from "../../bridge/hosts.ts";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { decryptPassword } from "../store/stores.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { KeyedQueues } from "../utils/serial-queue.ts";
import { buildDirectMstscArgs, buildRdpFileContent, resolveRdpDisplay } from "./display.ts";
import { StoredCredentials } from "./stored-credentials.ts";
import { runCommand, startProgram } from "./system-programs.ts";

/** `windowId` is the page to notify: the one that requested the session last. */
export interface RdpCallbacks {
  onConnected?(sessionId: string, windowId: number): void;
  onClosed?(sessionId: string, windowId: number): void;
  onError?(sessionId: string, windowId: number, error: string): void;
}

interface RdpSessionEntry {
  windowId: number;
  host: string;
  process: ChildProcess;
  /** The directory of the .rdp profile that the client was started with. */
  tempDir?: string;
}

/** Opens Remote Desktop connections in the system's own client, one session for each saved connection. */
export class RdpManager {
  readonly #platform: NodeJS.Platform;
  readonly #activeSessions = new Map<string, RdpSessionEntry>();
  readonly #credentials = new StoredCredentials();
  /**
   * Runs the connects and disconnects of one session one after another, even if they are requested at the same time.
   */
  readonly #queues = new KeyedQueues();
  #callbacks: RdpCallbacks = {};

  constructor(platform = process.platform) {
    this.#platform = platform;
  }

  setCallbacks(callbacks: RdpCallbacks): void {
    this.#callbacks = callbacks;
  }

  getActiveSessionCount(): number {
    return this.#activeSessions.size;
  }

  isOwner(sessionId: string, windowId: number): boolean {
    return this.#activeSessions.get(sessionId)?.windowId === windowId;
  }

  /** Completes when the client is running. If the session is already running, it is closed first. */
  connect(sessionId: string, config: ConnectionConfig, windowId: number): Promise<void> {
    return this.#queues.run(sessionId, () => this.#connect(sessionId, config, windowId));
  }

  disconnect(sessionId: string): Promise<void> {
    return this.#queues.run(sessionId, () => this.#disconnect(sessionId));
  }

  /** Also closes sessions that are still being started. */
  async disconnectAll(): Promise<void> {
    const sessionIds = new Set([...this.#activeSessions.keys(), ...this.#queues.busyKeys]);
    await Promise.all([...sessionIds].map((sessionId) => this.disconnect(sessionId)));
  }

  async #connect(sessionId: string, config: ConnectionConfig, windowId: number): Promise<void> {
    const host = normalizeHostInput(config.host);
    const { port, username } = config;
    if (this.#platform !== "win32") throw coreFailure("RDP 远程桌面仅支持 Windows 系统");
    const password = config.password && decryptPassword(config.password);
    if (!password) throw coreFailure("RDP 连接需要密码");
    debugLog("rdp", `connecting ${sessionId} → ${username}@${host}:${port}`);
    const running = this.#activeSessions.get(sessionId);
    if (running) running.windowId = windowId;
    await this.#disconnect(sessionId);

    try {
      await this.#credentials.store(sessionId, host, username, password);
    } catch (error) {
      throw coreFailure("无法保存远程桌面凭据: {}", { values: [error] });
    }
    let tempDir: string | undefined;
    let client: ChildProcess;
    try {
      const address = getIpFamily(host) === 6 ? `[${host}]` : host;
      const display = resolveRdpDisplay(config);
      let args = buildDirectMstscArgs(address, port, display);
      if (display.redirectDrives || display.adaptive) {
        tempDir = await mkdtemp(path.join(os.tmpdir(), "zyravik-rdp-"));
        const profile = path.join(tempDir, "connection.rdp");
        await writeFile(profile, `\uFEFF${buildRdpFileContent(address, port, username, display)}`, "utf16le");
        args = [profile];
      }
      client = await startProgram("mstsc", args);
    } catch (error) {
      await this.#cleanUp(sessionId, host, tempDir);
      throw error;
    }

    this.#activeSessions.set(sessionId, { windowId, host, process: client, tempDir });
    client.once("exit", () => void this.#closeSession(sessionId, client));
    client.on("error", (error) => {
      this.#callbacks.onError?.(sessionId, windowId, messageOf(error));
      void this.#closeSession(sessionId, client);
    });
    this.#callbacks.onConnected?.(sessionId, windowId);
  }

  async #disconnect(sessionId: string): Promise<void> {
    const session = this.#activeSessions.get(sessionId);
    if (!session) return;
    this.#activeSessions.delete(sessionId);
    const { pid } = session.process;
    // Ended by process id, so that no other client window is closed. The client may already have exited by itself.
    if (pid !== undefined) await runCommand("taskkill", ["/F", "/PID", String(pid)]).catch(() => {});
    await this.#cleanUp(sessionId, session.host, session.tempDir);
    this.#callbacks.onClosed?.(sessionId, session.windowId);
  }

  /** Called when the client exits by itself. Does nothing if the session was closed or replaced in the meantime. */
  async #closeSession(sessionId: string, client: ChildProcess): Promise<void> {
    const session = this.#activeSessions.get(sessionId);
    if (session?.process !== client) return;
    this.#activeSessions.delete(sessionId);
    await this.#queues.run(sessionId, () => this.#cleanUp(sessionId, session.host, session.tempDir));
    this.#callbacks.onClosed?.(sessionId, session.windowId);
  }

  /** Removes the stored credential and the profile. */
  async #cleanUp(sessionId: string, host: string, tempDir: string | undefined): Promise<void> {
    await Promise.all([
      this.#credentials.release(sessionId, host),
      // If this fails, the system empties its temporary directory later.
      tempDir && rm(tempDir, { recursive: true, force: true, maxRetries: 5 }).catch(() => {}),
    ]);
  }
}

export const rdpManager = new RdpManager();
