/*
 * Tests the validation of the connection form without rendering it. Small builders make a valid
 * record or draft, and each case changes just what it is about. A table covers which fields are
 * reported and in which order; two separate tests cover stored secrets and the record that results
 * from a valid form.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ConnectionConfig, JumpHostConfig, TunnelConfig } from "../../../bridge/records/connections.ts";
import { connection } from "../../../tests/support/records.ts";
import { type ConnectionDraft, draftOfStoredConnection } from "./draft.ts";
import { validateConnectionConfig } from "./validate-connection.ts";

/**
 * A jump host that passes all checks by itself, so a reported field comes from `changes`. Its id
 * "j" shows up in field ids such as "jump-j-host".
 */
const jump = (changes: Partial<JumpHostConfig> = {}): JumpHostConfig => ({
  id: "j",
  host: "bastion",
  port: 22,
  username: "root",
  authMethod: "password",
  password: "typed",
  ...changes,
});
/**
 * A valid local forward with the id "t", which gives field ids such as "tunnel-t-name".
 */
const tunnel = (changes: Partial<TunnelConfig> = {}): TunnelConfig => ({
  id: "t",
  name: "db",
  type: "local",
  localHost: "127.0.0.1",
  localPort: 1080,
  remoteHost: "localhost",
  remotePort: 22,
  autoStart: true,
  active: false,
  ...changes,
});
/**
 * `changes` go into the record, `more` into the state around it, such as the port text or number
 * texts.
 */
const draft = (changes: Partial<ConnectionConfig> = {}, more: Partial<ConnectionDraft> = {}): ConnectionDraft => {
  const config = connection({ password: "typed", ...changes });
  // The port text follows the record's port unless `more` replaces it, which is how the port cases
  // put in texts that no number could hold.
  return { config, portInput: String(config.port), numberDrafts: {}, ...more };
};
/**
 * Puts a text into one number field and leaves the number in the record alone, as typing does
 * before it is taken over.
 */
const typed = (fieldId: string, text: string, changes?: Partial<ConnectionConfig>) =>
  draft(changes, { numberDrafts: { [fieldId]: text } });
const socks = { type: "socks5", host: "proxy", port: 1080 } as const;

// Each row has a name, a form and the expected field ids in order, separated by blanks, with
// "connection-" left out; an empty text expects no problem. The host cases put the same text into
// the connection and a jump host, so a bad one gives "jump-j-host host", advanced before basic.
// The two cases with a width of 7000 belong together: in the record it passes, typed it fails.
for (const [name, form, wrongFields] of [
  ["an empty form", draft({ name: " ", host: "", username: "\n", password: "" }), "name host username password"],
  ["a host with a blank in it", draft({ host: "a b" }), "host"],
  ...["root@10.0.0.5", "10.0.0.5:2222", "web:22", "ssh://web", "[::1]:2222"].map(
    (host) => [`the host "${host}"`, draft({ host, proxyJump: [jump({ host })] }), "jump-j-host host"] as const,
  ),
  ...["10.0.0.5", "2001:db8::5", "[2001:db8::5]", "fe80::1%eth0", "build_7.example.com"].map(
    (host) => [`the host "${host}"`, draft({ host, proxyJump: [jump({ host })] }), ""] as const,
  ),
  ["a host that is too long", draft({ host: "h".repeat(254) }), "host"],
  ...["1e3", "3.5", "+22", "22.0", "0", "65536", "", "22a"].map(
    (portInput) => [`the port "${portInput}"`, draft({}, { portInput }), "port"] as const,
  ),
  ["a key login without a key", draft({ authMethod: "publickey" }), "private-key"],
  ["a login by agent", draft({ authMethod: "publickey", useAgent: true }), ""],
  ["a remote desktop without a password", draft({ type: "rdp", password: "", useAgent: true }), "password"],
  ["a number that the type doesn't show", typed("connection-keep-alive", "1e3", { type: "rdp" }), "keep-alive"],
  ["an emptied number", typed("connection-timeout", ""), "timeout"],
  ["a size on a screen that is smaller", draft({ type: "rdp", rdp: { resolutionMode: "custom", width: 7000 } }), ""],
  [
    "a size typed too large",
    typed("rdp-width", "7000", { type: "rdp", rdp: { resolutionMode: "custom" } }),
    "rdp-width",
  ],
  ["a proxy without a host", draft({ proxy: { ...socks, host: " " } }), "proxy-host"],
  ["a proxy's user without a password", draft({ proxy: { ...socks, username: "u" } }), "proxy-password"],
  ["a proxy's password without a user", draft({ proxy: { ...socks, password: "p" } }), "proxy-username"],
  [
    "a jump host that lacks everything",
    draft({ proxyJump: [jump({ host: "", username: "", password: "" })] }),
    "jump-j-host jump-j-username jump-j-password",
  ],
  ["a jump host that uses the agent", draft({ proxyJump: [jump({ password: "", useAgent: true })] }), ""],
  [
    "a tunnel with two problems",
    typed("tunnel-t-local-port", "0", { tunnels: [tunnel({ name: "" })] }),
    "tunnel-t-name",
  ],
  ["a tunnel's port", typed("tunnel-t-remote-port", "0", { tunnels: [tunnel()] }), "tunnel-t-remote-port"],
  ["a dynamic tunnel that became another", draft({ tunnels: [tunnel({ remotePort: 0 })] }), "tunnel-t-remote-port"],
  ["a dynamic tunnel", draft({ tunnels: [tunnel({ type: "dynamic", localHost: "", remotePort: 0 })] }), ""],
  [
    "problems everywhere, the hidden ones first",
    typed("connection-timeout", "5", { name: "", tunnels: [tunnel({ localHost: "" })] }),
    "timeout tunnel-t-local-host name",
  ],
] as const) {
  test(`wrong in ${name}: ${wrongFields || "nothing"}`, () => {
    // Without a stored record, a secret counts only if the form itself holds it.
    const { problems, normalized } = validateConnectionConfig(form, undefined, []);
    // The whole list is compared as one text, so a wrong order or an extra problem fails as well.
    assert.equal(problems.map(({ fieldId }) => fieldId.replace("connection-", "")).join(" "), wrongFields);
    // A record to save must be there exactly when nothing is wrong.
    assert.equal(normalized === undefined, problems.length > 0);
  });
}

test("a stored secret counts as given, but not for a jump host that was added", () => {
  // The stored jump host has no id of its own, yet the form made from it must still lead back to
  // its password.
  const stored = connection({ password: "sealed", proxyJump: [jump({ id: undefined, password: "sealed" })] });
  const form = draftOfStoredConnection(stored);
  assert.deepEqual(validateConnectionConfig(form, stored, []).problems, []);
  // Added after the form was opened, so no stored jump host belongs to it and its empty password
  // is reported.
  form.config.proxyJump?.push(jump({ password: "" }));
  assert.deepEqual(
    validateConnectionConfig(form, stored, []).problems.map(({ fieldId }) => fieldId),
    ["jump-j-password"],
  );
});

test("the record to save has numbers for what was typed, and no blanks around texts", () => {
  // Every text here has blanks around it or is empty, and the numbers have leading zeros or
  // replace the stored ones.
  const form = draft(
    {
      name: " web ",
      host: " Server-A ",
      username: " root ",
      proxy: { ...socks, username: " " },
      proxyJump: [jump({ host: " bastion " })],
      tunnels: [tunnel({ type: "dynamic", localHost: "", remoteHost: " " })],
    },
    { portInput: " 0022 ", numberDrafts: { "connection-timeout": "080000", "jump-j-port": "2200" } },
  );
  // Differs from the form in case and blanks only: "server-a" against " Server-A " and "ROOT"
  // against " root ".
  const twin = connection({ id: "twin", name: "twin", host: "server-a", username: "ROOT" });
  // The form's own record is in the list too, and must not be taken for its twin.
  const { normalized, duplicateWarning } = validateConnectionConfig(form, undefined, [form.config, twin]);
  assert.ok(normalized);
  const { name, host, username, port, connectTimeout, proxy, proxyJump, tunnels } = normalized;
  // " 0022 " becomes 22 and "080000" becomes 80000, while the host keeps its capitals: case is
  // ignored only when looking for twins.
  assert.deepEqual([name, host, username, port, connectTimeout], ["web", "Server-A", "root", 22, 80_000]);
  // A proxy username of blanks becomes undefined rather than an empty text.
  assert.deepEqual([proxy?.username, proxyJump?.[0]?.host, proxyJump?.[0]?.port], [undefined, "bastion", 2200]);
  // Hosts left blank in a dynamic tunnel are filled with defaults.
  assert.deepEqual([tunnels?.[0]?.localHost, tunnels?.[0]?.remoteHost], ["127.0.0.1", "localhost"]);
  assert.match(duplicateWarning ?? "", /twin/);
});
