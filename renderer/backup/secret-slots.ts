import { isRecord } from "../../bridge/json.ts";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { SshKeyRecord } from "../../bridge/records/keys.ts";

type SlotPath = readonly (string | number)[];

/** The place of one secret among the connections or the keys of a backup. */
export interface BackupSecretSlot {
  kind: "connection" | "sshKey";
  index: number;
  path: SlotPath;
}

const LOGIN_SECRET_FIELDS = ["password", "privateKey", "passphrase"];
const SSH_KEY_PATHS = [["privateKey"], ["passphrase"]];

/** Every secret that is there, and at the same position its slot. */
export function collectBackupSecrets(connections: ConnectionConfig[] = [], sshKeys: SshKeyRecord[] = []) {
  const slots: BackupSecretSlot[] = [];
  const values: string[] = [];
  const collect = (kind: BackupSecretSlot["kind"], index: number, record: unknown, paths: SlotPath[]) => {
    for (const path of paths) {
      const value = getByPath(record, path);
      if (typeof value !== "string" || !value) continue;
      slots.push({ kind, index, path });
      values.push(value);
    }
  };
  for (const [index, connection] of connections.entries())
    collect("connection", index, connection, pathsOf(connection));
  for (const [index, key] of sshKeys.entries()) collect("sshKey", index, key, SSH_KEY_PATHS);
  return { slots, values };
}

/** Copies of the records with each value in its slot. A slot without a value stays as it is. */
export function applyBackupSecrets(
  connections: ConnectionConfig[],
  sshKeys: SshKeyRecord[],
  slots: BackupSecretSlot[],
  values: (string | undefined)[],
) {
  const copies = structuredClone({ connections, sshKeys });
  for (const [place, { kind, index, path }] of slots.entries()) {
    const value = values[place];
    if (value !== undefined) setByPath(copies[kind === "connection" ? "connections" : "sshKeys"][index], path, value);
  }
  return copies;
}

export const withoutKeyMaterial = ({ passphrase: _, ...key }: SshKeyRecord): SshKeyRecord => ({
  ...key,
  privateKey: "",
});

function pathsOf({ proxyJump }: ConnectionConfig): SlotPath[] {
  const jumps = Array.isArray(proxyJump) ? proxyJump : [];
  return [
    ...LOGIN_SECRET_FIELDS.map((field) => [field]),
    ["proxy", "password"],
    ...jumps.flatMap((_, jump) => LOGIN_SECRET_FIELDS.map((field) => ["proxyJump", jump, field])),
  ];
}

const getByPath = (target: unknown, path: SlotPath): unknown =>
  path.reduce<unknown>(
    (value, step) => (typeof value === "object" && value ? Reflect.get(value, step) : undefined),
    target,
  );

function setByPath(target: unknown, path: SlotPath, value: string): void {
  const holder = getByPath(target, path.slice(0, -1));
  if (isRecord(holder)) holder[String(path.at(-1))] = value;
}
