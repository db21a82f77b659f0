import { normalizeHostInput } from "../../bridge/hosts.ts";
import type { ConnectionConfig, KnownHostEntry } from "../../bridge/records/connections.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import type { ConnectionStore } from "../store/connection-store.ts";
import type { SshWorkerConfig } from "./protocol.ts";

/** A connection with fields that only some records have. */
type RuntimeConfig = ConnectionConfig & Pick<SshWorkerConfig, "algorithms" | "isProxyGlobal">;

/**
 * Returns the record with all keys that were saved for the hosts on its route, with whichever connection. Those of the
 * connection itself take precedence over those that a page still has.
 */
export async function mergePersistedKnownHosts(
  connections: Pick<ConnectionStore, "getAll">,
  config: ConnectionConfig,
): Promise<ConnectionConfig> {
  // If the saved records cannot be read, the page's own keys are used. The user is asked about unknown keys anyway.
  const saved = await connections.getAll().catch(() => []);
  const own = saved.find(({ id }) => id === config.id)?.knownHosts;
  const addresses = new Set([config, ...(config.proxyJump ?? [])].map(addressOf));
  const others = saved.flatMap(({ id, knownHosts = [] }) => (id === config.id ? [] : knownHosts));
  const known = [
    ...(own?.length ? own : (config.knownHosts ?? [])),
    ...others.filter((key) => addresses.has(addressOf(key))),
  ];
  // A reconnect comes with those that were found before.
  const unique = new Map(known.map((key) => [`${addressOf(key)} ${key.hash}`, key]));
  return { ...config, knownHosts: [...unique.values()] };
}

const addressOf = ({ host, port }: Pick<KnownHostEntry, "host" | "port">) => `${normalizeHostInput(host)} ${port}`;

/** Uses the user's settings for everything that the connection does not specify. */
export function mergeRuntimeSshSettings(config: RuntimeConfig, settings: AppSettings): RuntimeConfig {
  const { algorithms } = config;
  const hasOwnAlgorithms = typeof algorithms === "object" && algorithms !== null && Object.keys(algorithms).length > 0;
  return {
    ...config,
    keepAliveInterval: config.keepAliveInterval ?? settings.ssh.keepAliveInterval,
    compression: config.compression ?? settings.ssh.compression,
    algorithms: hasOwnAlgorithms ? algorithms : settings.ssh.algorithms,
    ...resolveRuntimeProxy(config, settings),
  };
}

const DEFAULT_PROXY_PORT = 1080;

function resolveRuntimeProxy(
  { proxy }: ConnectionConfig,
  settings: AppSettings,
): Pick<RuntimeConfig, "proxy" | "isProxyGlobal"> {
  const { enabled, host, port, username, password } = settings.proxy;
  if ((proxy && proxy.type !== "none") || !enabled || !host) return { proxy, isProxyGlobal: false };
  // Sessions only support SOCKS5, whatever kind of proxy the settings name.
  const global = { type: "socks5", host, port: port || DEFAULT_PROXY_PORT, username, password } as const;
  return { proxy: global, isProxyGlobal: true };
}
