/*
 * Runs traces from a page's call through the IPC handlers to a spawned program, and checks the
 * events that come back to the page. Programs are replaced by changing the PATH of the whole
 * process, which the tests share, so each replacement is undone when its test ends. The handlers
 * are registered once, and each test opens its own page on top of them. The parsing of single
 * lines is checked apart from this, without any process.
 */
import assert from "node:assert/strict";
import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { type TestContext, test } from "node:test";
import type { TraceHop } from "../../bridge/records/monitoring.ts";
import { openBridgedPage } from "../../tests/support/bridged-page.ts";
import { createHome } from "../../tests/support/browser.ts";
import { standIn } from "../../tests/support/stand-in-programs.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { registerNetworkIpcHandlers } from "./network-handlers.ts";
import { parseTraceLine } from "./trace-lines.ts";

registerNetworkIpcHandlers();
const { PATH: systemPath } = process.env;

function openPage() {
  const page = openBridgedPage();
  const { system } = page.zyravik;
  // Hops and the closing boolean share one list, so a boolean at the end means that the trace is
  // over.
  const events: (TraceHop | boolean)[] = [];
  system.localTraceOnData((hop) => events.push(hop));
  system.localTraceOnDone((hasHops) => events.push(hasHops));
  const trace = async (host: string) => {
    await system.localTraceStart(host);
    await waitUntil(() => typeof events.at(-1) === "boolean");
    // Emptying the list in place matters when a page traces twice: the boolean of the first trace
    // would otherwise end the wait for the second at once.
    return events.splice(0).map((it) => (typeof it === "boolean" ? it : `${it.hop} ${it.ip} ${it.geo?.city}`));
  };
  return { ...page, system, events, trace };
}

/**
 * Status 127 is what a shell gives for a command that is not found. A script of the same name
 * replaces its entry, so `{ tracepath: … }` alone leaves traceroute failing and forces the
 * fallback.
 */
const FAILING = { traceroute: "exit 127", tracepath: "exit 127" };

/** Puts these programs, each a shell script, in the place of the system's. */
function installScripts(t: TestContext, scripts: Partial<Record<string, string>>) {
  const folder = createHome(t);
  for (const [name, script] of Object.entries({ ...FAILING, ...scripts })) {
    // The script sets the system's PATH again, because the process's own PATH names just this
    // folder, where `sleep` and `ip` would not be found.
    writeFileSync(path.join(folder, name), `#!/bin/sh\nPATH='${systemPath}'\n${script}\n`, { mode: 0o755 });
  }
  process.env.PATH = folder;
  t.after(() => {
    process.env.PATH = systemPath;
  });
  return folder;
}

// Columns are split at two or more spaces. "<1 ms" counts as half its bound, so 0.5, and a star
// that is a column by itself gives -1. In " 4  * * *" the stars form a single column that matches
// nothing, hence the empty list.
for (const [line, expected] of [
  ["  1    <1 ms    <1 ms    12 毫秒  192.168.1.1\r", [1, "192.168.1.1", [0.5, 0.5, 12]]],
  ["  2     *        *        *     Request timed out.", [2, "*", [-1, -1, -1]]],
  [" 3  fe80::1%eth0  5.123 ms  5.000 ms *", [3, "fe80::1%eth0", [5.123, 5]]],
  [" 4  * * *", [4, "*", []]],
  ["traceroute to 10.0.0.1 (10.0.0.1), 20 hops max", undefined],
] as const) {
  test(`the trace line "${line.trim()}" is read`, () => {
    const hop = parseTraceLine(line) ?? undefined;
    assert.deepEqual(hop && [hop.hop, hop.ip, hop.latencies], expected);
  });
}

// The brackets of an IPv6 host are removed before it reaches the program. Windows then needs "-6",
// while macOS has a program of its own for IPv6.
for (const [platform, host, command] of [
  ["win32", "[::1]", "tracert.exe -6 -d -h 20 -w 1000 ::1"],
  ["darwin", "::1", "traceroute6 -m 20 -w 2 -n ::1"],
  ["darwin", "localhost", "traceroute -m 20 -w 2 -n localhost"],
] as const) {
  test(`on ${platform} ${host} is traced with ${command}`, async (t) => {
    const [program = "", ...args] = command.split(" ");
    const callOf = standIn(t, platform, { [program]: { output: " 1  ::1  0.1 ms" } });
    assert.deepEqual(await openPage().trace(host), ["1 ::1 局域网", true]);
    assert.deepEqual(callOf(program).args, args);
  });
}

test("a route over a router is found by any traceroute, and by tracepath where that is missing", async (t) => {
  // The process id keeps the namespaces of simultaneous runs apart.
  const [near, router, far] = ["near", "router", "far"].map((name) => `zyravik-${process.pid}-${name}`);
  // Creating the first namespace also tests whether this user may create any.
  if (spawnSync("ip", ["netns", "add", `${near}`]).status !== 0) return t.skip("network namespaces need root");
  const run = (script: string) => execFileSync("/bin/sh", ["-ec", script], { env: { PATH: systemPath } });
  // Registered before the rest is set up, so that a failure halfway still removes what exists.
  t.after(() => run(`for name in ${near} ${router} ${far}; do ip netns delete $name; done`));
  run(`ip netns add ${router}; ip netns add ${far}
    link() {
      ip -n $1 link add up0 type veth peer name $2 netns ${router}
      ip -n $1 address add 10.77.$3.2/24 dev up0; ip -n ${router} address add 10.77.$3.1/24 dev $2
      ip -n $1 link set up0 up; ip -n ${router} link set $2 up; ip -n $1 route add default via 10.77.$3.1
    }
    link ${near} near0 1; link ${far} far0 2
    ip netns exec ${router} sysctl -q net.ipv4.ip_forward=1 net.ipv4.icmp_ratemask=0
    ip netns exec ${far} sysctl -q net.ipv4.icmp_ratemask=0`);
  const onNear = `exec ip netns exec ${near}`;
  // Each entry makes a different command of the fallback list succeed: the first, then tracepath
  // after a failed traceroute, then traceroute without "-n" after both others failed.
  for (const scripts of [
    { traceroute: `${onNear} traceroute "$@"` },
    { tracepath: `${onNear} tracepath "$@"` },
    // As inetutils has it.
    { traceroute: `case "$*" in *-n*) echo "invalid option" >&2; exit 64;; esac; ${onNear} traceroute -n "$@"` },
  ]) {
    installScripts(t, scripts);
    const events = await openPage().trace("10.77.2.2");
    // The Set merges repeated lines for one hop and keeps the order of first appearance.
    assert.deepEqual([...new Set(events)], ["1 10.77.1.1 局域网", "2 10.77.2.2 局域网", true], JSON.stringify(scripts));
  }
});

test("a missing program is reported, and so is a text that is no host, which starts none", async (t) => {
  const { system, trace } = openPage();
  // This traceroute would succeed, so a rejection below comes from the check of the host and not
  // from a missing program.
  installScripts(t, { traceroute: "echo ' 1  ::1  1 ms'" });
  for (const text of ["-f", "https://db.example/"]) {
    await assert.rejects(system.localTraceStart(text), /主机格式无效/);
    await assert.rejects(system.localPing(text), /主机格式无效/);
  }
  const reasons: unknown[] = [];
  system.localTraceOnDone((_, reason) => reasons.push(reason ?? ""));
  // With no scripts, each command fails silently and no reason is given. In the second round
  // tracepath's complaint must survive the last traceroute attempt, which fails without a message
  // of its own.
  for (const scripts of [{}, { tracepath: 'echo "tracepath: no route" >&2; exit 1' }]) {
    installScripts(t, scripts);
    assert.deepEqual(await trace("localhost"), [false]);
  }
  assert.deepEqual(reasons, ["", "tracepath: no route"]);
  assert.deepEqual(await system.localPing("localhost"), { latency: -1, ttl: 0, missingProgram: "ping" });
  await assert.rejects(system.geoipLookup("example"), /Invalid IP address/);
});

test("hops come one by one, and a trace that is stopped, replaced or left says no more", async (t) => {
  const pidFile = path.join(createHome(t), "pid");
  // `exec` keeps the process id, so the number in the file is that of the sleeping program. Hop 2
  // has no line end and stays buffered, which shows that hop 1 is sent while the program still
  // runs.
  installScripts(t, { traceroute: `echo $$ >${pidFile}; printf ' 1  ::1  1 ms\\n 2  ::1'; exec sleep 600` });
  const { system, events, close } = openPage();
  const start = async () => {
    const count = events.length;
    const id = await system.localTraceStart("localhost");
    // The script writes its process id before it prints, so once a hop has arrived the file
    // belongs to this run.
    await waitUntil(() => events.length > count);
    const pid = readFileSync(pidFile, "utf8").trim();
    return { id, ended: () => waitUntil(() => !existsSync(`/proc/${pid}`)) };
  };
  const stopped = await start();
  await system.localTraceStop(stopped.id);
  await stopped.ended();
  const replaced = await start();
  // Started without a stop, so this call itself has to end the trace before it.
  const left = await start();
  await replaced.ended();
  // One hop for each of the three starts. When a program is killed, its buffered hop 2 is
  // completed and parsed, but it must not reach the page, and neither must the closing event.
  assert.deepEqual(
    events.map((event) => (event as TraceHop).hop),
    [1, 1, 1],
  );
  close();
  await left.ended();
});
