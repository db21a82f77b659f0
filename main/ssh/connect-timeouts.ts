import type { ConnectionConfig } from "../../bridge/records/connections.ts";

const DEFAULT_CONNECT_TIMEOUT_MS = 30_000;
/** As long as OpenSSH's server waits for a login by default. */
const LOGIN_TIMEOUT_MS = 120_000;

type Settings = Pick<ConnectionConfig, "connectTimeout">;

/** How long it may take to reach the server and log in. */
export const connectTimeoutOf = ({ connectTimeout }: Settings): number => connectTimeout || DEFAULT_CONNECT_TIMEOUT_MS;

/**
 * How long the rest of the login may take once the user has answered a question or been told something. The server may
 * then be waiting for him to confirm the login on a phone or in a browser.
 */
export const loginTimeoutOf = (settings: Settings): number => Math.max(connectTimeoutOf(settings), LOGIN_TIMEOUT_MS);
