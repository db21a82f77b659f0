import type { ConnectionConfig } from "../../bridge/records/connections.ts";

const LISTED_CONNECTIONS = 50;
const SSH_PORT = 22;

const collator = new Intl.Collator("zh");

/** The connections last used, newest first, then those never used, by name. */
export function recentConnections(connections: readonly ConnectionConfig[]): ConnectionConfig[] {
  const usedAt = ({ lastConnectedAt = 0 }: ConnectionConfig) => lastConnectedAt;
  return connections
    .toSorted((one, other) => usedAt(other) - usedAt(one) || collator.compare(one.name, other.name))
    .slice(0, LISTED_CONNECTIONS);
}

/** The host, with its port unless that is the usual one. */
export function addressOf({ host, port }: Pick<ConnectionConfig, "host" | "port">): string {
  if (port === SSH_PORT) return host;
  return host.includes(":") ? `[${host.replace(/^\[|\]$/g, "")}]:${port}` : `${host}:${port}`;
}
