import { z } from "zod";
import type { ErrorKind, Sentence } from "../error-kinds.ts";
import { MAX_LOGIN_PROMPTS } from "../limits.ts";
import {
  type ConnectionConfig,
  connectionInputSchema,
  type ListedTunnel,
  tunnelConfigSchema,
} from "../records/connections.ts";
import { identifier, text } from "../records/rules.ts";
import type { HostKeyInfo, LoginQuestion, SshCloseInfo, SshRetryInfo, SshSessionStatus } from "../records/sessions.ts";
import { event, MIB, message, ownedSession, request, returns } from "./declare.ts";

const connection = connectionInputSchema as z.ZodType<ConnectionConfig>;
/** The bridge sends a longer text as several messages. */
export const LONGEST_TERMINAL_INPUT = MIB;
const MAX_LOGIN_ANSWER_LENGTH = 4096;
const terminalDimension = z.int().min(1).max(10_000);

export const sshChannels = {
  SSH_CONNECT: request("ssh:connect", "ssh.connect", [connection], returns<string>()),
  SSH_RECONNECT: request("ssh:reconnect", "ssh.reconnect", [identifier, connection], returns<string>()),
  /** With `true` the tab is closed for good: the core drops all it keeps for the session, which cannot reconnect. */
  SSH_DISCONNECT: request("ssh:disconnect", "ssh.disconnect", [ownedSession, z.boolean().optional()], returns()),
  /**
   * A "long" command may take as long as it takes; any other one is given up after 30 seconds. A "minor" one fails where
   * the server has no channel to spare.
   */
  SSH_EXEC: request(
    "ssh:exec",
    "ssh.exec",
    [ownedSession, text(MIB, 1), z.enum(["long", "minor"]).optional()],
    returns<string>(),
  ),
  /** With `true` it is what the terminal answers to a program, and dropped if the server does not read. */
  SSH_WRITE: message("ssh:write", "ssh.write", [ownedSession, text(LONGEST_TERMINAL_INPUT), z.boolean().optional()]),
  SSH_RESIZE: message("ssh:resize", "ssh.resize", [ownedSession, terminalDimension, terminalDimension]),
  /** A callback that needs time for the text answers with a promise: the core sends only so much ahead. */
  SSH_DATA: event("ssh:data", "ssh.onData", returns<[sessionId: string, data: string]>()),
  /** `jumpHost` is the place of the one that has refused the login, if it was not the server. */
  SSH_ERROR: event(
    "ssh:error",
    "ssh.onError",
    returns<[sessionId: string, error: string, kind?: ErrorKind, jumpHost?: number]>(),
  ),
  SSH_CLOSED: event("ssh:closed", "ssh.onClosed", returns<[sessionId: string, info: SshCloseInfo]>()),
  SSH_CONNECTED: event("ssh:connected", "ssh.onConnected", returns<[sessionId: string]>()),
  /** Follows "connected" where the account has no shell. */
  SSH_FILES_ONLY: event("ssh:files-only", "ssh.onFilesOnly", returns<[sessionId: string]>()),
  SSH_RETRYING: event("ssh:retrying", "ssh.onRetrying", returns<[sessionId: string, info: SshRetryInfo]>()),
  SSH_HOST_KEY_VERIFY: event(
    "ssh:host-key-verify",
    "ssh.onHostKeyVerify",
    returns<[sessionId: string, info: HostKeyInfo]>(),
  ),
  SSH_HOST_KEY_RESPONSE: message("ssh:host-key-response", "ssh.respondHostKey", [ownedSession, z.boolean()], {
    reportsFailure: true,
  }),
  SSH_LOGIN_QUESTION: event(
    "ssh:login-question",
    "ssh.onLoginQuestion",
    returns<[sessionId: string, question: LoginQuestion]>(),
  ),
  /** Without answers, the login is given up. */
  SSH_LOGIN_ANSWER: message(
    "ssh:login-answer",
    "ssh.answerLoginQuestion",
    [ownedSession, z.int(), z.array(text(MAX_LOGIN_ANSWER_LENGTH)).max(MAX_LOGIN_PROMPTS).nullable()],
    { reportsFailure: true },
  ),
};

/** Makes the window the owner of a session. It is listed among the system channels. */
export const SSH_REATTACH = request("ssh:reattach", "ssh.reattach", [identifier], returns<SshSessionStatus>());

export const rdpChannels = {
  RDP_CONNECT: request("rdp:connect", "rdp.connect", [connection], returns<string>()),
  RDP_DISCONNECT: request("rdp:disconnect", "rdp.disconnect", [identifier], returns()),
  RDP_CONNECTED: event("rdp:connected", "rdp.onConnected", returns<[sessionId: string]>()),
  RDP_CLOSED: event("rdp:closed", "rdp.onClosed", returns<[sessionId: string]>()),
  RDP_ERROR: event("rdp:error", "rdp.onError", returns<[sessionId: string, error: string]>()),
};

export const tunnelChannels = {
  TUNNEL_CREATE: request("tunnel:create", "tunnel.create", [ownedSession, tunnelConfigSchema], returns()),
  TUNNEL_START: request("tunnel:start", "tunnel.start", [ownedSession, identifier], returns()),
  TUNNEL_STOP: request("tunnel:stop", "tunnel.stop", [ownedSession, identifier], returns()),
  TUNNEL_REMOVE: request("tunnel:remove", "tunnel.remove", [ownedSession, identifier], returns()),
  TUNNEL_LIST: request("tunnel:list", "tunnel.list", [ownedSession], returns<ListedTunnel[]>()),
  /** With a notice when forwards that start by themselves have failed to: a text for the user, once for all of them. */
  TUNNEL_STATUS: event(
    "tunnel:status",
    "tunnel.onStatusChange",
    returns<[tunnelId: string, active: boolean, notice?: string, sentence?: Sentence]>(),
  ),
};
