import { createHash } from "node:crypto";
import type { KnownHostEntry } from "../../../bridge/records/connections.ts";
import type { HostKeyInfo } from "../../../bridge/records/sessions.ts";

/** Describes a server's public key for the list of known hosts, and with a fingerprint that the user can compare. */
export function describeHostKey(host: string, port: number, key: Buffer): HostKeyInfo {
  const digest = createHash("sha256").update(key).digest();
  return {
    host,
    port,
    hostHash: digest.toString("hex"),
    fingerprint: `SHA256:${digest.toString("base64").replace(/=+$/, "")}`,
    keyType: key.toString("latin1", 4, 4 + key.readUInt32BE(0)).replace(/[^A-Za-z0-9@._+-]/g, ""),
    keyBase64: key.toString("base64"),
  };
}

export function isTrusted(trusted: readonly KnownHostEntry[], { host, port, hostHash }: HostKeyInfo): boolean {
  return trusted.some((entry) => entry.host === host && entry.port === port && entry.hash === hostHash);
}
