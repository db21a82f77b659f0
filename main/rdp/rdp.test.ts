/*
 * Drives Remote Desktop sessions from a page's call to the client process and back, with shell
 * scripts in the place of the Windows programs. The scripts leave files in one shared folder, and
 * the tests read these to see which credentials exist, what the client was given and what was
 * killed. All tests share one manager, so each has to end its sessions for the later counts and
 * checks of leftovers to hold.
 */
import assert from "node:assert/strict";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import os from "node:os";
import path from "node:path";
import { after, test } from "node:test";
import type { ConnectionConfig, RdpDisplay } from "../../bridge/records/connections.ts";
import { openStoredData } from "../../tests/support/stored-data.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { buildDirectMstscArgs, resolveRdpDisplay } from "./display.ts";

const data = await openStoredData();
data.registerHandlers();
/**
 * Imported dynamically because static imports are evaluated before any statement here, and the
 * manager's module loads the store, whose data has to be opened first.
 */
const { RdpManager } = await import("./rdp-manager.ts");
const { registerRdpIpcHandlers } = await import("./rdp-handlers.ts");

// The system's programs are played by scripts that keep the credentials as files and write down what they are given.
const place = mkdtempSync(path.join(os.tmpdir(), "zyravik-rdp-test-"));
const temporary = path.join(place, "tmp");
const credentials = path.join(place, "credentials");
for (const folder of [temporary, credentials]) mkdirSync(folder);
const program = (name: string, script: string) => {
  writeFileSync(path.join(place, name), `#!/bin/sh\ncd '${place}'\n${script}`);
  chmodSync(path.join(place, name), 0o755);
};
// A credential becomes a file named after its target, in lower case and with "_" for "/", so hosts
// that differ only in case share a file. While `refuse-credentials` exists, storing fails with "no
// room".
program(
  "cmdkey",
  `case "$1" in
    /generic:*) [ ! -e refuse-credentials ] || { echo no room >&2; exit 3; }
      printf '%s %s' "$2" "$3" > "credentials/$(echo "\${1#/generic:}" | tr 'A-Z/' 'a-z_')" ;;
    /delete:*) rm "credentials/$(echo "\${1#/delete:}" | tr 'A-Z/' 'a-z_')" ;;
  esac`,
);
// The arguments are "/F /PID 123", so the third one is the process to kill.
program("taskkill", 'echo "$*" >> killed; kill -9 "$3"');
// The profile is copied because the original is deleted with the session. `exec` keeps the process
// id, so the number noted in `started` is the client's own.
program("mstsc", 'case "$1" in *.rdp) cp "$1" profile ;; esac; echo "$* $$" >> started; exec sleep 600');
// The scripts come first, but the system's folders stay for `cp`, `tr` and `sleep`.
process.env.PATH = `${place}:${process.env.PATH}`;
// `os.tmpdir()` reads this variable at each call, so profile directories appear where `leftBehind`
// looks.
process.env.TMPDIR = temporary;

/**
 * Claims Windows, as `connect` refuses any other platform.
 */
const manager = new RdpManager("win32");
registerRdpIpcHandlers(manager);
after(async () => {
  // Has to come before the folder is removed, because ending a session runs the scripts in it.
  await manager.disconnectAll();
  rmSync(place, { recursive: true });
  data.remove();
});

/**
 * Each call plays a separate window with its own list of news, which lets a test check who is told
 * what.
 */
function openPage() {
  const page = data.openBridgedPage();
  const heard: string[] = [];
  page.zyravik.rdp.onConnected((id) => heard.push(`connected ${id}`));
  page.zyravik.rdp.onClosed((id) => heard.push(`closed ${id}`));
  return { ...page, heard };
}
const connection = (id: string, host: string, rdp: RdpDisplay = {}): ConnectionConfig => ({
  id,
  name: id,
  type: "rdp",
  host,
  port: 3389,
  username: "wang",
  authMethod: "password",
  password: "开门",
  rdp,
});
/**
 * Gives an empty text while the file is missing, so that it can serve as a condition to wait for.
 */
const lastLine = (name: string) => {
  const file = path.join(place, name);
  return existsSync(file) ? (readFileSync(file, "utf8").trim().split("\n").at(-1) ?? "") : "";
};
const leftBehind = () => [...readdirSync(credentials), ...readdirSync(temporary)];

/** Runs while the client that the call starts is up, with the arguments that it got. */
async function clientOf(start: Promise<unknown>): Promise<{ args: string; pid: number }> {
  // Without this, the line of an earlier client would satisfy the wait below.
  rmSync(path.join(place, "started"), { force: true });
  await start;
  await waitUntil(() => lastLine("started"));
  // The last number is the process id and all before it the arguments: "/v:h:3389 /f 42" gives
  // "/v:h:3389 /f" and 42.
  const [, args = "", pid] = lastLine("started").match(/^(.*) (\d+)$/) ?? [];
  return { args, pid: Number(pid) };
}

test("a session has its credential while the client runs, and leaves nothing behind", async () => {
  const { zyravik, heard } = openPage();
  const password = await zyravik.system.encryptPassword("开门");
  const client = await clientOf(zyravik.rdp.connect({ ...connection("office", "[2001:db8::1]"), password }));
  assert.equal(client.args, "/v:[2001:db8::1]:3389 /f");
  // The client's address needs the brackets around IPv6, while the credential is stored under the
  // bare address.
  assert.equal(readFileSync(path.join(credentials, "termsrv_2001:db8::1"), "utf8"), "/user:wang /pass:开门");
  assert.equal(manager.getActiveSessionCount(), 1);

  await zyravik.rdp.disconnect("office");
  assert.equal(lastLine("killed"), `/F /PID ${client.pid}`);
  assert.deepEqual(leftBehind(), []);
  assert.deepEqual(heard, ["connected office", "closed office"]);
  await assert.rejects(zyravik.rdp.disconnect("office"), /RDP session is not owned by this window/);
});

test("a client that needs a profile gets it, and it goes when the client ends by itself", async () => {
  const { zyravik, heard } = openPage();
  // Adaptive takes precedence over "custom". The height is left out on purpose and shows up below
  // as the default, 1200.
  const display = { adaptive: true, resolutionMode: "custom", width: 1920, redirectDrives: true } as const;
  const client = await clientOf(zyravik.rdp.connect(connection("studio", "studio", display)));
  const profile = readFileSync(path.join(place, "profile"));
  assert.deepEqual([...profile.subarray(0, 2)], [0xff, 0xfe]);
  // The byte order mark decodes to one character, which is dropped here.
  const lines = profile.toString("utf16le").slice(1).split("\r\n");
  // 16 settings, each ended by CRLF, split into 17 parts with an empty last one.
  assert.deepEqual([lines.length, lines.at(-1)], [17, ""]);
  for (const line of [
    "full address:s:studio:3389",
    "username:s:wang",
    "screen mode id:i:1",
    "desktopwidth:i:1920",
    "desktopheight:i:1200",
    "smart sizing:i:1",
    "drivestoredirect:s:*",
  ]) {
    assert.ok(lines.includes(line), line);
  }
  // Killed from outside, so the manager learns of it from the client's exit. "closed" is sent
  // after the clean-up, which is why nothing may be left by then.
  process.kill(client.pid);
  await waitUntil(() => heard.includes("closed studio"));
  assert.deepEqual(leftBehind(), []);
});

test("two sessions with one host share its credential until the last has ended", async () => {
  const { zyravik } = openPage();
  await zyravik.rdp.connect(connection("first", "shared"));
  // The capital letter is deliberate: both spellings must count as one host.
  await zyravik.rdp.connect(connection("second", "Shared"));
  await zyravik.rdp.disconnect("first");
  assert.equal(leftBehind().length, 1);
  await zyravik.rdp.disconnect("second");
  assert.deepEqual(leftBehind(), []);
});

test("a connect that fails leaves neither a trace nor the running session without its window", async () => {
  const { zyravik, heard } = openPage();
  const stranger = openPage();
  await zyravik.rdp.connect(connection("kept", "kept"));
  for (const [changes, reason] of [
    [{ password: "" }, /RDP 连接需要密码/],
    [{ type: "ssh" }, /RDP connection type required/],
  ] as const) {
    // The rejected request must not make the stranger the owner of the running session. Otherwise
    // the disconnect below would be refused and its news would go to the wrong page.
    await assert.rejects(stranger.zyravik.rdp.connect({ ...connection("kept", "kept"), ...changes }), reason);
  }
  await zyravik.rdp.disconnect("kept");
  assert.deepEqual(heard, ["connected kept", "closed kept"]);

  writeFileSync(path.join(place, "refuse-credentials"), "");
  await assert.rejects(zyravik.rdp.connect(connection("refused", "refused")), /无法保存远程桌面凭据: no room/);
  rmSync(path.join(place, "refuse-credentials"));
  // The client now fails to start after the credential and, because of `adaptive`, the profile
  // have been created, so both have to be removed again.
  renameSync(path.join(place, "mstsc"), path.join(place, "away"));
  await assert.rejects(zyravik.rdp.connect(connection("missing", "missing", { adaptive: true })), /ENOENT/);
  renameSync(path.join(place, "away"), path.join(place, "mstsc"));
  assert.equal(manager.getActiveSessionCount(), 0);
  assert.deepEqual(leftBehind(), []);
});

test("connects of one session that overlap leave a single client, which quitting ends", async () => {
  const { zyravik, heard } = openPage();
  // The connects queue up by session id, and each later one closes the client before it. This
  // gives the strict alternation of news expected below.
  const connects = [1, 2, 3].map(() => zyravik.rdp.connect(connection("twice", "twice", { redirectDrives: true })));
  await Promise.all(connects);
  assert.deepEqual(
    heard,
    ["connected", "closed", "connected", "closed", "connected"].map((news) => `${news} twice`),
  );
  assert.equal(manager.getActiveSessionCount(), 1);
  const starting = zyravik.rdp.connect(connection("late", "late"));
  // Lets the request reach the manager's queue. `disconnectAll` then has to find "late", which is
  // still starting, and close it once its connect has finished.
  await new Promise(setImmediate);
  await manager.disconnectAll();
  await starting;
  assert.equal(manager.getActiveSessionCount(), 0);
  assert.deepEqual(leftBehind(), []);
});

// In the second row, 100 is below the least width of 320 and 5000 above the greatest height of
// 4320, so each falls back to its default while the window stays fixed.
for (const [what, rdp, args] of [
  ["nothing chosen", {}, ["/v:h:1", "/f"]],
  ["a size that is none", { resolutionMode: "custom", width: 100, height: 5000 }, ["/v:h:1", "/w:1600", "/h:1200"]],
  ["the older form", { customResolution: true, width: 800, height: 600 }, ["/v:h:1", "/w:800", "/h:600"]],
  ["automatic before the older form", { resolutionMode: "auto", customResolution: true }, ["/v:h:1", "/f"]],
] as const) {
  test(`the client's arguments with ${what}`, () =>
    assert.deepEqual(buildDirectMstscArgs("h", 1, resolveRdpDisplay({ rdp })), args));
}
