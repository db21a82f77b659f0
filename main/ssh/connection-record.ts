import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import type { ConnectionStore } from "../store/connection-store.ts";
import type { SshWorkerConfig } from "./protocol.ts";

/** A connection with fields that only some records have. */
type RuntimeConfig = ConnectionConfig & Pick<SshWorkerConfig, "algorithms" | "isProxyGlobal">;

/**
 * Returns the record with the host keys that were saved for the connection. They take precedence over those that a page
 * still has.
 */
export async function mergePersistedKnownHosts(
  connections: Pick<ConnectionStore, "getById">,
  config: ConnectionConfig,
): Promise<ConnectionConfig> {
  // If the saved record cannot be read, the page's own keys are used. The user is asked about unknown keys anyway.
  const saved = await connections.getById(config.id).catch(() => undefined);
  return saved?.knownHosts?.length ? { ...config, knownHosts: saved.knownHosts } : config;
}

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
