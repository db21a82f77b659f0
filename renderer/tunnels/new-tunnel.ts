/*
 * Turns the typed entries for a tunnel into a complete rule, or into a translated message that
 * tells why they cannot become one. The ports are parsed and checked first, then the name and the
 * local port are compared with the rules already listed, and the first failed test decides the
 * message. Nothing is stored here.
 */
import type { TunnelConfig } from "../../bridge/records/connections.ts";
import { generateId } from "../state/generate-id.ts";
import { t } from "../texts/index.ts";

export const PORT_MIN = 1;
export const PORT_MAX = 65_535;

/** The entries of the form; the ports as they were typed. */
export interface NewTunnel extends Pick<TunnelConfig, "name" | "type" | "autoStart"> {
  localPort: string;
  remotePort: string;
}

export const EMPTY_TUNNEL: NewTunnel = { name: "", type: "local", localPort: "", remotePort: "", autoStart: true };

export const TUNNEL_TYPES = {
  local: { label: "tunnelManager.typeLocal", option: "-L" },
  remote: { label: "tunnelManager.typeRemote", option: "-R" },
  dynamic: { label: "tunnelManager.typeDynamic", option: "-D" },
} as const;

/**
 * An empty entry parses to NaN, which Number.isInteger turns down.
 */
const isValidPort = (port: number): boolean => Number.isInteger(port) && port >= PORT_MIN && port <= PORT_MAX;

/** The rule that the entries describe, or what keeps it from standing beside the listed ones. */
export function ruleOf(entries: NewTunnel, listed: TunnelConfig[]): { rule: TunnelConfig } | { problem: string } {
  const { type, autoStart } = entries;
  const localPort = Number.parseInt(entries.localPort, 10);
  // A dynamic rule gets 0, which isValidPort would refuse, so the test below leaves it out.
  const remotePort = type === "dynamic" ? 0 : Number.parseInt(entries.remotePort, 10);
  if (!isValidPort(localPort) || (type !== "dynamic" && !isValidPort(remotePort))) {
    return { problem: t("tunnelManager.portRangeError") };
  }
  // A local tunnel on port 8080 without a name becomes "-L8080". This comes before the duplicate
  // test, so that made-up names are compared too.
  const name = entries.name || `${TUNNEL_TYPES[type].option}${localPort}`;
  if (listed.some((rule) => rule.name === name)) return { problem: t("tunnelManager.duplicateNameError") };
  if (listed.some((rule) => rule.localPort === localPort)) {
    return { problem: t("tunnelManager.duplicatePortError", { port: localPort }) };
  }
  const ends = { localHost: "127.0.0.1", localPort, remoteHost: "localhost", remotePort };
  return { rule: { id: generateId(), name, type, ...ends, autoStart, active: false } };
}
