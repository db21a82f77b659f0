import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { ConflictPolicy, SeenTarget, TransferCallResult, TransferItem } from "../../bridge/records/transfers.ts";
import { startSshCore, type TerminalPage, type TerminalSession } from "./ssh-core.ts";
import { type Scope, type SshServer, startSshServer } from "./ssh-server.ts";
import { waitUntil } from "./wait.ts";

export type Direction = TransferItem["direction"];
type Files = Record<string, string | Buffer>;

/** The core's transfers behind their channels, and a server. A process has one of them. */
export async function startTransferCore(scope: Scope) {
  const server = await startSshServer(scope);
  const core = await startSshCore(scope);
  (await import("../../main/transfers/transfer-handlers.ts")).registerTransferIpcHandlers();
  const { transferStore } = await import("../../main/transfers/transfer-store.ts");
  return {
    ...core,
    server,
    transferStore,
    /** A window with one session. The speed limit is lifted when its test ends. */
    async openWindow(test: Scope, config = server.connection()) {
      test.after(() => core.sshManager.setTransferRateLimit(0));
      const page = core.openPage(test);
      return new TransferWindow(page, await page.connect(config), config);
    },
    limitSpeed: core.sshManager.setTransferRateLimit,
  };
}

/** A source and a target directory that both sides can reach. `from` and `to` are what a transfer names. */
export function createPlaces(server: SshServer, source: Files, target: Files = {}, name = "item") {
  const root = mkdtempSync(join(server.home, "transfer-"));
  chmodSync(root, 0o755);
  const [sourceDir, targetDir] = [join(root, "source"), join(root, "target")];
  writeFiles(sourceDir, source);
  writeFiles(targetDir, target);
  server.ownByUser(root);
  return { root, sourceDir, targetDir, from: join(sourceDir, name), to: join(targetDir, name) };
}
export type Places = Pick<ReturnType<typeof createPlaces>, "from" | "to">;

/** A name that ends with a slash is an empty directory. */
export function writeFiles(directory: string, files: Files): void {
  mkdirSync(directory, { recursive: true });
  for (const [name, content] of Object.entries(files)) {
    const path = join(directory, name);
    mkdirSync(name.endsWith("/") ? path : dirname(path), { recursive: true });
    if (!name.endsWith("/")) writeFileSync(path, content);
  }
}

/** Every path below the directory, hidden ones too; directories end with a slash. */
export const namesIn = (directory: string): string[] =>
  readdirSync(directory, { recursive: true, withFileTypes: true })
    .map((entry) => relative(directory, join(entry.parentPath, entry.name)) + (entry.isDirectory() ? "/" : ""))
    .sort();

/** The target holds what the source holds and nothing else, once the cleanup has reached the server. */
export async function assertCopied({ sourceDir, targetDir }: { sourceDir: string; targetDir: string }): Promise<void> {
  await waitUntil(() => !namesIn(targetDir).some((name) => name.includes(".zyravik-")));
  assert.deepEqual(namesIn(targetDir), namesIn(sourceDir));
  for (const name of namesIn(sourceDir).filter((path) => !path.endsWith("/"))) {
    assert.ok(readFileSync(join(sourceDir, name)).equals(readFileSync(join(targetDir, name))), `${name} differs`);
  }
}

/** A page that records the snapshots of its transfers. */
export class TransferWindow {
  readonly page: TerminalPage;
  readonly session: TerminalSession;
  readonly config: ConnectionConfig;
  readonly snapshots: TransferItem[] = [];
  readonly rows = new Map<string, TransferItem>();

  constructor(page: TerminalPage, session: TerminalSession, config: ConnectionConfig) {
    this.page = page;
    this.session = session;
    this.config = config;
    const note = (items: TransferItem[]) => {
      this.snapshots.push(...items);
      for (const item of items) this.rows.set(item.id, item);
    };
    this.sftp.onTransferProgress((item) => note([item]));
    this.sftp.onBatchFiles(note);
    this.sftp.onBatchProgress(note);
  }

  get sftp() {
    return this.page.zyravik.sftp;
  }

  start(
    direction: Direction,
    { from, to }: Places,
    options: {
      policy?: ConflictPolicy;
      isDirectory?: boolean;
      packed?: boolean;
      id?: string;
      /** Whatever is at the target, unless this says what the user has seen there. */
      seenTarget?: SeenTarget;
    } = {},
  ) {
    const { policy = "overwrite", isDirectory = false, packed = false, id = randomUUID(), seenTarget } = options;
    const result: Promise<TransferCallResult> =
      direction === "upload"
        ? this.sftp.upload(this.session.id, from, to, id, policy, seenTarget)
        : this.sftp.download(this.session.id, from, to, id, isDirectory, packed, policy, seenTarget);
    result.catch(() => {}); // The test looks at it when it is ready to.
    const row = () => this.rows.get(id);
    return {
      id,
      result,
      row,
      files: () => [...this.rows.values()].filter((item) => item.id.startsWith(`${id}:`)),
      moved: (bytes = 1) => waitUntil(() => (row()?.transferred ?? 0) >= bytes),
      pause: () => this.sftp.pause(id),
      cancel: () => this.sftp.cancel(id),
      resume: (seen?: SeenTarget) => this.sftp.resume(this.session.id, id, seen),
    };
  }

  /** Cuts the link and waits for the next one. */
  async loseLink(server: SshServer): Promise<void> {
    const count = (event: string) => this.session.events.filter((text) => text.startsWith(event)).length;
    const [links, seen] = [count("connected"), this.session.events.length];
    server.dropLinks();
    await waitUntil(() => this.session.events.length > seen);
    await this.page.zyravik.ssh.reconnect(this.session.id, this.config);
    await this.session.waitForEvent("connected", links + 1);
  }
}
