import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { type ConnectionDraft, defaultSshPort, type SshDefaults } from "./draft.ts";
import { normalizeRdpDisplay } from "./rdp-display.ts";

const RDP_PORT = 3389;

type Login = Pick<ConnectionDraft, "portInput"> & Pick<ConnectionConfig, "username">;

/** Port and user name before a change of type, and what they were changed to. */
export interface TypeChange {
  before: Login;
  after: Login;
}

/**
 * The form after a change between SSH and Remote Desktop. A port and a user name that are usual for the one type become
 * those of the other; changing back brings back what was there, unless it was edited meanwhile.
 */
export function changeConnectionType(
  { config, portInput }: Pick<ConnectionDraft, "config" | "portInput">,
  type: ConnectionConfig["type"],
  ssh: SshDefaults,
  last: TypeChange | undefined,
): Pick<ConnectionDraft, "config" | "portInput"> & { typeChange: TypeChange } {
  const before: Login = { portInput, username: config.username };
  const isUntouched = last?.after.portInput === portInput && last.after.username === config.username;
  const after = isUntouched ? last.before : usualLogin(type, before, defaultSshPort(ssh));
  const display = type === "rdp" && { authMethod: "password" as const, rdp: normalizeRdpDisplay(config.rdp) };
  return {
    config: { ...config, type, username: after.username, ...display },
    portInput: after.portInput,
    typeChange: { before, after },
  };
}

function usualLogin(type: ConnectionConfig["type"], { portInput, username }: Login, sshPort: number): Login {
  const [formerPort, port] = type === "rdp" ? [sshPort, RDP_PORT] : [RDP_PORT, sshPort];
  const [formerName, name] = type === "rdp" ? ["root", "administrator"] : ["administrator", "root"];
  const current = Number.parseInt(portInput, 10);
  return {
    portInput: String(Number.isNaN(current) || current === formerPort ? port : current),
    username: username === formerName ? name : username,
  };
}

/** What an emptied port field goes back to. */
export const usualPort = (type: ConnectionConfig["type"], ssh: SshDefaults): number =>
  type === "rdp" ? RDP_PORT : defaultSshPort(ssh);
