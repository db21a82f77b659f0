import assert from "node:assert/strict";
import { test } from "node:test";
import type { RdpDisplay } from "../../../bridge/records/connections.ts";
import { connection } from "../../../tests/support/records.ts";
import { proxyJumpIdentity } from "./connection-secrets.ts";
import { changeConnectionType } from "./connection-type.ts";
import { draftOfNewConnection, draftOfStoredConnection, serializeConnectionDraft } from "./draft.ts";
import { getRdpResolutionOption, normalizeRdpDisplay } from "./rdp-display.ts";

const ssh = { defaultPort: 2222, keepAliveInterval: 0, compression: false, algorithms: {} };

test("a new connection starts with the user's defaults", () => {
  const { config, portInput } = draftOfNewConnection(ssh, "folder");
  assert.deepEqual([config.port, portInput, config.keepAliveInterval, config.folderId], [2222, "2222", 0, "folder"]);
});

test("a jump host without an id is known by its place and address, as it was stored", () => {
  const jump = { host: "h", port: 22, username: "u", authMethod: "password" } as const;
  assert.equal(proxyJumpIdentity(jump), "legacy:0:0a2fbac73f7b76b3");
  const { config } = draftOfStoredConnection(connection({ proxyJump: [jump, jump] }));
  assert.deepEqual(
    config.proxyJump?.map(({ id }) => id),
    ["legacy:0:0a2fbac73f7b76b3", "legacy:1:0a2fbac73f7b76b3"],
  );
});

for (const [port, username, rdpPort, rdpUsername] of [
  ["2222", "root", "3389", "administrator"],
  ["2200", "Root", "2200", "Root"],
  ["3389", "administrator", "3389", "administrator"],
  ["", "root", "3389", "administrator"],
  ["2222abc", "root", "3389", "administrator"],
] as const) {
  test(`port "${port}" and user ${username} become ${rdpPort} and ${rdpUsername}, and come back`, () => {
    const start = { ...draftOfNewConnection(ssh), portInput: port };
    start.config.username = username;
    const rdp = changeConnectionType(start, "rdp", ssh, undefined);
    assert.deepEqual([rdp.portInput, rdp.config.username], [rdpPort, rdpUsername]);
    const back = changeConnectionType(rdp, "ssh", ssh, rdp.typeChange);
    assert.equal(serializeConnectionDraft({ ...start, ...back }), serializeConnectionDraft(start));

    const edited = { ...rdp, config: { ...rdp.config, username: "administrator" }, portInput: " 3389" };
    const other = changeConnectionType(edited, "ssh", ssh, rdp.typeChange);
    assert.deepEqual([other.portInput, other.config.username], ["2222", "root"]);
  });
}

for (const [rdp, mode, choice] of [
  [undefined, "auto", "1600x1200"],
  [{ customResolution: true, width: 1920, height: 1080 }, "custom", "custom"],
  [{ resolutionMode: "preset", width: 1280, height: 720 }, "preset", "1280x720"],
  [{ resolutionMode: "preset", width: 1000, height: 700 }, "preset", "custom"],
] as [RdpDisplay | undefined, string, string][]) {
  test(`the display ${JSON.stringify(rdp)} shows the choice ${choice}`, () => {
    const display = normalizeRdpDisplay(rdp);
    assert.equal(display.resolutionMode, mode);
    assert.equal(getRdpResolutionOption(display), choice);
  });
}
