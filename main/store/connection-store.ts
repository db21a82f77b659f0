import { coreFailure } from "../../bridge/error-kinds.ts";
import type { JsonRecord } from "../../bridge/json.ts";
import {
  type ConnectionConfig,
  type ConnectionFolder,
  type ConnectionLibrary,
  type ConnectionTrashItem,
  connectionFolderSchema,
  connectionInputSchema,
} from "../../bridge/records/connections.ts";
import type { JsonStore } from "../utils/json-store.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { removeExpiredConnectionTrash, restoreTrashItem, takeFolder, trashedConnection } from "./connection-trash.ts";
import { mergeSaved, mergeSavedList } from "./merge-saved.ts";
import { mapConnectionSecrets, resealConnectionSecrets, withLostSecrets } from "./secrets/connection-secrets.ts";
import type { SecretForms } from "./secrets/secret-cipher.ts";

const CONNECTIONS_KEY = "connections";
const FOLDER_KEY = "connection_folders";
const TRASH_KEY = "connection_trash";
export const CONNECTION_FILE_KINDS = {
  [CONNECTIONS_KEY]: "record",
  [FOLDER_KEY]: "list",
  [TRASH_KEY]: "list",
} as const;

/** The connection library: saved connections, their folders, and a trash that keeps what was deleted for a week. */
export class ConnectionStore {
  readonly #file: JsonStore;
  readonly #secrets: SecretForms;

  constructor(file: JsonStore, secrets: SecretForms) {
    this.#file = file;
    this.#secrets = secrets;
  }

  /** Every valid connection, its secrets in stored form. Those that no longer open are left out. */
  async getAll(): Promise<ConnectionConfig[]> {
    const content = this.#file.read();
    const isPurged = purgeExpiredTrash(content);
    const connections = readConnections(content).map(asGiven);
    const migrated = resealConnectionSecrets(this.#secrets, connections);
    if (migrated > 0) {
      debugLog("connection-store", `Migrated ${migrated} credentials to the portable vault`);
      writeConnections(content, connections);
    }
    if (isPurged || migrated > 0) await this.#saveCleanup(content);
    return connections.map((one) => mapConnectionSecrets(one, (secret) => this.#secrets.leaveOutLost(secret)));
  }

  /**
   * Inserts or replaces one connection. With `before`, the copy from which the caller made it, only what the caller
   * changed is stored; a connection that others have deleted meanwhile is changed where it lies, in the trash. Fails
   * when it is not even there.
   */
  async save(config: ConnectionConfig, before?: ConnectionConfig): Promise<void> {
    const change = (stored: ConnectionConfig | undefined) => {
      // A caller without known hosts says nothing about them; only an empty list forgets them.
      const complete = { ...config, knownHosts: config.knownHosts ?? before?.knownHosts ?? stored?.knownHosts };
      const whole = (copy: ConnectionConfig) => withLostSecrets(this.#secrets, copy, stored);
      return this.#withSealedSecrets(
        mergeSaved(connectionInputSchema, before && whole(before), whole(complete), stored),
      );
    };
    await this.#file.change((content) => {
      const entries = readEntries(content);
      const stored = readConnection(config.id, entries.get(config.id));
      if (!stored && before) {
        if (!changeInTrash(content, config.id, change)) throw coreFailure("连接配置不存在");
        return;
      }
      entries.set(config.id, { ...change(stored), updatedAt: Date.now() });
      content[CONNECTIONS_KEY] = Object.fromEntries(entries);
    });
  }

  /** Replaces all connections; with `before`, the list from which the caller made this one, only what he changed. */
  async saveAll(configs: ConnectionConfig[], before?: ConnectionConfig[]): Promise<void> {
    await this.#file.change((content) => {
      const stored = readConnections(content).map(asGiven);
      const storedById = new Map(stored.map((connection) => [connection.id, connection]));
      const whole = (copies: ConnectionConfig[]) =>
        copies.map((copy) => withLostSecrets(this.#secrets, copy, storedById.get(copy.id)));
      const saved = mergeSavedList(connectionInputSchema, before && whole(before), whole(configs), stored);
      writeConnections(
        content,
        saved.map((connection) => this.#withSealedSecrets(connection)),
      );
    });
  }

  async delete(id: string): Promise<void> {
    await this.#file.change((content) => {
      const entries = readEntries(content);
      const deleted = readConnection(id, entries.get(id));
      if (!deleted) return false;
      putInTrash(content, trashedConnection(deleted));
      entries.delete(id);
      content[CONNECTIONS_KEY] = Object.fromEntries(entries);
    });
  }

  async getFolders(): Promise<ConnectionFolder[]> {
    return readFolders(this.#file.read());
  }

  async saveFolders(folders: ConnectionFolder[], before?: ConnectionFolder[]): Promise<void> {
    await this.#file.change((content) => {
      content[FOLDER_KEY] = mergeSavedList(connectionFolderSchema, before, folders, readFolders(content));
    });
  }

  /** Moves a folder to the trash, with everything below it. */
  async trashFolder(folderId: string): Promise<void> {
    await this.#file.change((content) => {
      const taken = takeFolder(readLibrary(content), folderId);
      if (!taken) return false;
      putInTrash(content, taken.item);
      writeLibrary(content, taken.remaining);
    });
  }

  /** The entries of the trash, newest first. */
  async getTrash(): Promise<ConnectionTrashItem[]> {
    const content = this.#file.read();
    if (purgeExpiredTrash(content)) await this.#saveCleanup(content);
    return readTrash(content).sort((one, other) => other.deletedAt - one.deletedAt);
  }

  async restoreTrash(trashId: string): Promise<void> {
    await this.#file.change((content) => {
      const isPurged = purgeExpiredTrash(content);
      const item = readTrash(content).find((entry) => entry.trashId === trashId);
      if (!item) return isPurged;
      writeLibrary(content, restoreTrashItem(readLibrary(content), item));
      content[TRASH_KEY] = readTrash(content).filter((entry) => entry !== item);
    });
  }

  async deleteTrash(trashId: string): Promise<void> {
    await this.#file.change((content) => {
      purgeExpiredTrash(content);
      content[TRASH_KEY] = readTrash(content).filter((entry) => entry.trashId !== trashId);
    });
  }

  async emptyTrash(): Promise<void> {
    await this.#file.change((content) => {
      content[TRASH_KEY] = [];
    });
  }

  /** Empties every stored secret, once the key that could open them is gone. */
  async clearSecrets(): Promise<void> {
    await this.#file.change((content) => {
      const connections = readConnections(content);
      writeConnections(
        content,
        connections.map((connection) => mapConnectionSecrets(connection, () => "")),
      );
    });
  }

  /** Seals the secrets that a page has passed on as plain text, so that none is ever written as such. */
  #withSealedSecrets(connection: ConnectionConfig): ConnectionConfig {
    const sealed = { ...connection };
    resealConnectionSecrets(this.#secrets, [sealed]);
    return sealed;
  }

  /** Stores repairs made while reading. On a full disk the library still opens, and the next reading tries again. */
  async #saveCleanup(content: JsonRecord): Promise<void> {
    try {
      await this.#file.write(content);
    } catch (error) {
      debugLog("connection-store", messageOf(error));
    }
  }
}

/** The connection as pages get it: compared with their copies, it must not seem changed. */
const asGiven = (connection: ConnectionConfig): ConnectionConfig => ({
  ...connection,
  password: connection.password ?? "",
  tunnels: connection.tunnels ?? [],
});

const readEntries = (content: JsonRecord) => new Map(Object.entries(content[CONNECTIONS_KEY] ?? {}));

/** The connection, when there is one and it follows the rules. */
function readConnection(key: string, value: unknown): ConnectionConfig | undefined {
  if (value === undefined) return undefined;
  const { data, error } = connectionInputSchema.safeParse(value);
  if (error) {
    const reason = error.issues[0]?.message ?? "invalid data";
    debugLog("connection-store", `Ignored invalid connection ${key}: ${reason}`);
  }
  return data;
}

/** The valid connections, in the order in which they were first saved. */
const readConnections = (content: JsonRecord): ConnectionConfig[] =>
  [...readEntries(content)].flatMap(([key, value]) => readConnection(key, value) ?? []);

/** Replaces the valid connections. One that breaks the rules stays: a newer version may be able to read it. */
function writeConnections(content: JsonRecord, connections: ConnectionConfig[]): void {
  const written = new Map<string, unknown>(connections.map((connection) => [connection.id, connection]));
  for (const [key, value] of readEntries(content)) {
    if (!written.has(key) && !connectionInputSchema.safeParse(value).success) written.set(key, value);
  }
  content[CONNECTIONS_KEY] = Object.fromEntries(written);
}

const readFolders = (content: JsonRecord) => (content[FOLDER_KEY] ?? []) as ConnectionFolder[];
const readTrash = (content: JsonRecord) => (content[TRASH_KEY] ?? []) as ConnectionTrashItem[];

const readLibrary = (content: JsonRecord): ConnectionLibrary => ({
  connections: readConnections(content),
  folders: readFolders(content),
});

function writeLibrary(content: JsonRecord, { connections, folders }: ConnectionLibrary): void {
  writeConnections(content, connections);
  content[FOLDER_KEY] = folders;
}

/** Says whether anything was dropped. */
function purgeExpiredTrash(content: JsonRecord): boolean {
  const trash = readTrash(content);
  const kept = removeExpiredConnectionTrash(trash);
  if (kept.length === trash.length) return false;
  content[TRASH_KEY] = kept;
  return true;
}

function putInTrash(content: JsonRecord, item: ConnectionTrashItem): void {
  purgeExpiredTrash(content);
  content[TRASH_KEY] = [item, ...readTrash(content)];
}

/** Says whether the connection lies in the trash. */
function changeInTrash(content: JsonRecord, id: string, change: (stored: ConnectionConfig) => ConnectionConfig) {
  let isFound = false;
  const changeOne = (connection: ConnectionConfig) => {
    if (connection.id !== id) return connection;
    isFound = true;
    return change(connection);
  };
  content[TRASH_KEY] = readTrash(content).map((item) =>
    item.kind === "connection"
      ? { ...item, connection: changeOne(item.connection) }
      : { ...item, connections: item.connections.map(changeOne) },
  );
  return isFound;
}
