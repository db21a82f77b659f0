import type { ConnectionConfig } from "../../bridge/records/connections.ts";

/** A saved connection that nobody connects to. */
export const connection = (changes: Partial<ConnectionConfig> = {}): ConnectionConfig => ({
  id: "web",
  name: "web-01",
  type: "ssh",
  host: "192.0.2.1",
  port: 22,
  username: "deploy",
  authMethod: "password",
  ...changes,
});
