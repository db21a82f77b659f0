import type { ConnectionConfig } from "../../bridge/records/connections.ts";

/**
 * Equal for connections to the same account of the same server by the same route, whatever their authentication method.
 * One host name may still lead to several machines, such as the login nodes of a cluster.
 */
export function serverKeyOf(config: ConnectionConfig | undefined): string | null {
  if (!config?.host || !config.username) return null;
  const { host, port, username, proxy, proxyJump } = config;
  return JSON.stringify({
    host: host.trim().toLowerCase(),
    port: port || 22,
    username,
    proxy: proxy ? { type: proxy.type, host: proxy.host, port: proxy.port, username: proxy.username } : null,
    proxyJump: proxyJump?.map((hop) => ({ host: hop.host, port: hop.port, username: hop.username })) ?? null,
  });
}
