import type { ConnectionConfig, ProxyConfig } from "../../bridge/records/connections.ts";
import type { AppSettings, SshAlgorithms } from "../../bridge/records/settings.ts";
import type { ConnectionStore } from "../store/connection-store.ts";

/** A connection together with the field that only some records carry. */
type RuntimeConfig = ConnectionConfig & { algorithms?: SshAlgorithms };

/** The host keys that were saved with a connection win over those that a page still holds. */
export async function mergePersistedKnownHosts(
  connections: Pick<ConnectionStore, "getById">,
  config: ConnectionConfig,
): Promise<ConnectionConfig> {
  // Without the saved record the page's own keys have to do: an unknown key is asked about anyway.
  const saved = await connections.getById(config.id).catch(() => undefined);
  return saved?.knownHosts?.length ? { ...config, knownHosts: saved.knownHosts } : config;
}

/** Fills what the connection leaves open from the user's settings. */
export function mergeRuntimeSshSettings(config: RuntimeConfig, settings: AppSettings): RuntimeConfig {
  const { algorithms } = config;
  const hasOwnAlgorithms = typeof algorithms === "object" && algorithms !== null && Object.keys(algorithms).length > 0;
  return {
    ...config,
    keepAliveInterval: config.keepAliveInterval ?? settings.ssh.keepAliveInterval,
    compression: config.compression ?? settings.ssh.compression,
    algorithms: hasOwnAlgorithms ? algorithms : settings.ssh.algorithms,
    proxy: resolveRuntimeProxy(config, settings),
  };
}

const DEFAULT_PROXY_PORT = 1080;

function resolveRuntimeProxy({ proxy }: ConnectionConfig, settings: AppSettings): ProxyConfig | undefined {
  if (proxy && proxy.type !== "none") return proxy;
  const { enabled, host, port, username, password } = settings.proxy;
  // Sessions are dialled through SOCKS5 alone, whatever kind of proxy the settings name.
  if (enabled && host) return { type: "socks5", host, port: port || DEFAULT_PROXY_PORT, username, password };
  return proxy;
}
