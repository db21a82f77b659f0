import assert from "node:assert/strict";
import { test } from "node:test";
import { parseDisks } from "../../../bridge/remote-disks.ts";
import { assertSoonDone } from "../../../tests/support/processor-time.ts";
import type { ProcessInfo } from "../../state/process-info.ts";
import { splitNetworkSections } from "./network-monitor/snapshot-command.ts";
import { countStates, filterSockets, rankProcesses } from "./network-monitor/socket-figures.ts";
import { parseAddr, parseSockets } from "./network-monitor/sockets.ts";
import { getCachedTiers, setCachedTiers } from "./network-monitor/tier-cache.ts";
import { applyDetailOutput, initialDetailState } from "./process-detail/detail-state.ts";
import { filterProcesses, nextProcessSort, type ProcessSort, sortProcesses } from "./process-manager/process-rows.ts";
import { cpuUsageBetween, parseCpuCounters } from "./system-info/cpu-counters.ts";
import { parseLiveNumbers, parseMemoryTop } from "./system-info/parsers.ts";
import { advanceCoreHistory, EMPTY_CORE_HISTORY, fmtUptime } from "./system-info/view-state.ts";

function processInfo(pid: number, changes: Partial<ProcessInfo> = {}): ProcessInfo {
  return {
    pid,
    ppid: 1,
    user: "u",
    cpu: 0,
    memory: 1,
    rss: 1,
    vsz: 1,
    status: "S",
    name: "a",
    command: "a",
    ...changes,
  };
}

test("processes are filtered by name or pid, and a header sorts in three steps", () => {
  const rows = [
    processInfo(3120, { cpu: 5, memory: 0 }),
    processInfo(7, { cpu: 2, name: "Nginx12" }),
    processInfo(4),
    processInfo(9, { cpu: 3 }),
  ];
  const pids = (list: ProcessInfo[]) => list.map(({ pid }) => pid).join();
  assert.deepEqual([pids(filterProcesses(rows, "12")), pids(filterProcesses(rows, "NGINX"))], ["3120,7", "7"]);
  let sort: ProcessSort = "smart";
  for (const order of ["3120,9,7,4", "4,7,9,3120", "9,7,4,3120"]) {
    sort = nextProcessSort(sort, "pid");
    assert.equal(pids(sortProcesses(rows, sort)), order);
  }
});

test("a process's CPU figure comes from two samples that lie far enough apart", () => {
  let state = initialDetailState(processInfo(7, { cpu: 12 }));
  for (const [ticks, total, cpu] of [
    [100, 10_000, 12],
    [101, 10_002, 12],
    [1100, 12_000, 200],
    [5, 14_000, 200], // The pid has gone to another process.
    [9000, 16_000, 400],
  ]) {
    state = applyDetailOutput(state, `PID=1\nPROC_TICKS=${ticks}\nCPU_TOTAL=${total}\nCPU_CORES=4\nCPU_CORES=9`);
    assert.deepEqual([state.process.pid, state.process.cpu], [7, cpu]);
  }
  assert.partialDeepStrictEqual(applyDetailOutput(state, ""), {
    isUnavailable: true,
    isGone: false,
    process: state.process,
  });
});

test("socket rates follow the server's clock, and are 0 after a long gap or a step back", () => {
  const counters = new Map();
  const snapshot = (uptime: number, received: number) =>
    parseSockets(
      splitNetworkSections(`UPTIME ${uptime}
---ZV_TCP_TIER----tipna
State Recv-Q Send-Q Local Address:Port Peer Address:Port Process
ESTAB 0 0 10.0.0.1:22 10.0.0.2:5000 users:(("ssh d",pid=5,fd=4),("b",pid=6,fd=4))
\t cubic bytes_received:${received} segs_out:3
TIME-WAIT 0 0 10.0.0.1:80 10.0.0.2:5001
---ZV_NET_UDP---
UNCONN 0 0 *:53 *:* users:(("dns",pid=122,fd=4))`),
      counters,
    ).rows;
  for (const [uptime, received, rate] of [
    [100, 500, 0],
    [102, 2500, 1000],
    [132, 9000, 0],
    [133, 10, 0],
  ] as const) {
    assert.equal(snapshot(uptime, received)[0]?.rxRate, rate);
  }
  const rows = snapshot(134, 20);
  assert.partialDeepStrictEqual(countStates(rows), { estab: 1, timeWait: 1, other: 0, udp: 1, total: 3 });
  assert.deepEqual(
    rankProcesses(rows).map(({ name, rxRate }) => `${name} ${rxRate}`),
    ["ssh d 10", "dns 0"],
  );
  assert.deepEqual(
    filterSockets(rows, "22").map(({ pid }) => pid),
    [5, 122],
  );
});

for (const [endpoint, address, port] of [
  ["[::]:*", "::", 0],
  ["[fe80::1]%eth0:546", "fe80::1", 546],
  ["::ffff:10.0.0.1:22", "::ffff:10.0.0.1", 22],
  ["*", "*", 0],
] as const) {
  test(`the endpoint ${endpoint} is read`, () => assert.deepEqual(parseAddr(endpoint), { address, port }));
}

test("no name of a process makes a socket", () => {
  const tcp = `State Recv-Q Send-Q Local Address:Port Peer Address:Port Process
ESTAB 0 0 10.0.0.1:22 10.0.0.2:999 users:(("sshd",pid=5,fd=3),("
ESTAB 0 0 1:1 ",pid=6,fd=3),("a:1",pid=7,fd=3))
\t cubic bytes_received:9
LISTEN 0 128 [::]:80 [::]:* users:(("a\nb",pid=8,fd=3))`.split("\n");
  const { rows } = parseSockets({ tcpTier: "-tipna", udpTier: "", tcp, udp: [] }, new Map());
  assert.deepEqual(
    rows.map(({ localPort, processName, pid }) => [localPort, processName, pid]),
    [
      [22, "sshd", 5],
      [80, "a\nb", 8],
    ],
  );
});

test("an endless address or nothing but line feeds keep the window busy for a moment only", () => {
  const tcp = [`ESTAB 0 0 ${":".repeat(500_000)}`];
  assertSoonDone(() => parseSockets({ tcpTier: "-tipna", udpTier: "", tcp, udp: [] }, new Map()));
  assertSoonDone(() => parseLiveNumbers(`===NET===\nx${"\n".repeat(500_000)}x`));
});

test("the options that worked are remembered for the last 32 sessions", () => {
  const worked = { tcpTier: "-tina", udpTier: "-una", tcp: [], udp: [] };
  for (let session = 0; session <= 32; session++) setCachedTiers(String(session), worked);
  setCachedTiers("1", { ...worked, udpTier: "" });
  assert.deepEqual(
    [getCachedTiers("0"), getCachedTiers("1")],
    [
      { tcp: 0, udp: 0 },
      { tcp: 1, udp: 1 },
    ],
  );
});

test("disks and memory are read from the output of other tools", () => {
  assert.deepEqual(
    parseDisks(
      "Filesystem 1024-blocks Used Available Capacity Mounted on\n/dev/b 4 1 3 25% /mnt/my 5% disk\nproc 0 0 0 - /proc",
    ),
    [{ device: "/dev/b", mountPoint: "/mnt/my 5% disk", total: 4096, used: 1024, free: 3072, usagePercent: 25 }],
  );
  assert.deepEqual(parseMemoryTop("PID RSS COMMAND\n1 900 /sbin/init\n2 1500 Web Content"), [
    { pid: 2, name: "Web Content", memBytes: 1500 * 1024 },
    { pid: 1, name: "init", memBytes: 900 * 1024 },
  ]);
  const units = { day: "d", hour: "h", minute: "m" };
  assert.deepEqual(
    [90_061, 3600, 86_460, 30, 0].map((seconds) => fmtUptime(seconds, units)),
    ["1d 1h 1m", "1h 0m", "1d 1m", "0m", "-"],
  );
});

test("CPU usage comes from the counters' growth, and a history grows once a frame", () => {
  const earlier = parseCpuCounters("cpu 10 0 0 10\ncpu0 10 0 0 10") ?? assert.fail();
  const later = parseCpuCounters("cpu 20 0 0 20 10 0 0 0 99\ncpu0 40 0 0 20\ncpu1 1 0 0 1") ?? assert.fail();
  assert.deepEqual(cpuUsageBetween(earlier, later), { usage: 33.3, cores: [75, 0] });
  assert.deepEqual(cpuUsageBetween(later, earlier), { usage: undefined, cores: [0] });

  let history = EMPTY_CORE_HISTORY;
  for (const [session, timestamp, usage, values] of [
    ["a", 1, 10, [10]],
    ["a", 1, 20, [10]],
    ["a", 2, 130, [10, 100]],
    ["b", 3, 5, [5]],
  ] as const) {
    history = advanceCoreHistory(history, session, timestamp, [usage]);
    assert.deepEqual(history.values, [values]);
  }
});
