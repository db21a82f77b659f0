import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { MonitorData } from "../../bridge/records/monitoring.ts";
import { frameText } from "../../tests/support/monitor-samples.ts";
import { connection } from "../../tests/support/records.ts";
import { MonitorSubscriptions } from "./subscriptions.ts";

const PAGE = 1;

/**
 * Starts monitors with a mocked clock. Two sessions share one server, and the test prints the output of their channels.
 */
function startMonitors(t: TestContext) {
  t.mock.timers.enable({ apis: ["Date", "setTimeout", "setInterval"], now: 1_000_000 });
  t.mock.method(performance, "now", () => Date.now());
  const world = {
    connected: new Set(["a", "b"]),
    isMoving: false,
    refusesShell: false,
    refusesProcesses: false,
    interrupted: "",
    startsNothing: false,
    machines: {} as Record<string, string>,
  };
  const log: string[] = [];
  const records: MonitorData[] = [];
  const listeners = new Map<string, (text: string) => void>();
  const listen = (channel: string) => (id: string, listener: (text: string) => void) => {
    listeners.set(`${channel} ${id}`, listener);
    return () => void listeners.delete(`${channel} ${id}`);
  };
  const monitors = new MonitorSubscriptions(
    {
      ssh: {
        isMonitorInterrupted: (_id, kind) => kind === world.interrupted,
        exec: async (id) => world.machines[id] ?? "one machine",
        isConnected: (id) => world.connected.has(id),
        getConnectionConfig: (id) => connection({ host: id === "a" ? "web.test" : " WEB.test" }),
        monitorShellOpen: async (id) => {
          log.push(`shell ${id}`);
          if (world.refusesShell) throw new Error("refused");
          if (world.startsNothing) await new Promise(() => {});
        },
        monitorProcessOpen: async (id) => {
          log.push(`process ${id}`);
          if (world.refusesProcesses) throw new Error("refused");
        },
        monitorShellClose: (id) => void log.push(`close ${id}`),
        monitorProcessClose: () => {},
        onMonitorShellData: listen("shell"),
        onMonitorProcessData: listen("process"),
        onMonitorShellClose: () => () => {},
      },
      isWindowMoving: () => world.isMoving,
      ping: async () => ({ latency: log.push("ping"), ttl: 64 }),
    },
    { sendData: (_page, _id, data) => records.push(data), sendProblem: (_page, _id, reason) => log.push(reason) },
  );
  let seq = 0;
  const print = (channel: string, text: string) => listeners.get(channel)?.(text);
  /** Advances the clock, and returns the log since the last call. With `frames`, session "a" prints one each second. */
  async function pass(seconds: number, { frames = false, pings = false } = {}): Promise<string[]> {
    for (let half = 0; half < seconds * 2; half += 1) {
      await new Promise(setImmediate);
      if (frames && half % 2 === 0) print("shell a", frameText(seq++));
      t.mock.timers.tick(500);
    }
    await new Promise(setImmediate);
    return log.splice(0).filter((entry) => pings || entry !== "ping");
  }
  return { monitors, world, records, print, pass };
}

const processBlock = (...cpus: (number | "-")[]) => {
  const rows = cpus.map((cpu, pid) => [pid, "root", "-", cpu, 0, 1, 1, "R", 1, "job"].join("\x1f"));
  return ["---PROC_BEGIN---", "---PROC_TOTAL--- 9", ...rows, "---PROC_END---", ""].join("\n");
};

test("a collector outlives its last window by a minute, without pings, and a returning window sees figures at once", async (t) => {
  const { monitors, records, pass } = startMonitors(t);
  monitors.subscribe("a", PAGE);
  assert.deepEqual(await pass(7, { frames: true, pings: true }), ["shell a", "process a", "ping", "ping"]);
  monitors.unsubscribe("a", PAGE);
  records.length = 0;
  assert.deepEqual(await pass(50, { frames: true, pings: true }), []);
  monitors.subscribe("a", PAGE);
  assert.equal(records.length, 1);
  monitors.unsubscribePage(PAGE);
  assert.ok(!(await pass(59, { frames: true })).includes("close a"));
  assert.ok((await pass(1)).includes("close a"));
  assert.deepEqual(await pass(600), []);
});

test("a stalled collector is rebuilt, one that never delivers is reported once and then left alone for a while", async (t) => {
  const { monitors, pass } = startMonitors(t);
  const rebuild = ["close a", "shell a", "process a"];
  monitors.subscribe("a", PAGE);
  await pass(2, { frames: true });
  assert.deepEqual(await pass(7), []);
  assert.deepEqual(await pass(1), rebuild);
  assert.deepEqual(await pass(32), rebuild);
  assert.deepEqual(await pass(32), ["no-valid-frames", ...rebuild]);
  assert.deepEqual(await pass(298), []);
  assert.deepEqual((await pass(2)).slice(-3), rebuild);
  assert.deepEqual(await pass(298), []);
});

test("a server that never starts the script is not taken for one without figures", async (t) => {
  const { monitors, world, pass } = startMonitors(t);
  world.startsNothing = true;
  monitors.subscribe("a", PAGE);
  assert.deepEqual(await pass(66), ["shell a", "close a", "shell a", "shell-open-failed", "close a", "shell a"]);
});

test("a source that nobody follows still pings for the session that shares it, and hands it the server when it stalls", async (t) => {
  const { monitors, pass } = startMonitors(t);
  monitors.subscribe("a", PAGE);
  monitors.subscribe("b", PAGE);
  monitors.unsubscribe("a", PAGE);
  assert.ok((await pass(1, { frames: true, pings: true })).includes("ping"));
  assert.ok(!(await pass(62, { frames: true })).some((entry) => /close|b$/.test(entry)));
  assert.deepEqual(await pass(10), ["close a", "shell b", "process b"]);
});

test("sessions that one host name has led to different machines each have their own figures", async (t) => {
  const { monitors, world, pass } = startMonitors(t);
  world.machines = { b: "another machine" };
  monitors.subscribe("a", PAGE);
  monitors.subscribe("b", PAGE);
  assert.deepEqual(await pass(2, { frames: true }), ["shell a", "process a", "shell b", "process b"]);

  // A new link may lead elsewhere.
  world.machines = {};
  monitors.linkLost("b");
  monitors.subscribe("b", PAGE);
  assert.deepEqual(await pass(2, { frames: true }), ["close b"]);

  // The collector that could have been shared ends while the server is asked, and the tab is shown once more.
  monitors.linkLost("b");
  monitors.subscribe("b", PAGE);
  monitors.linkLost("a");
  monitors.subscribe("b", PAGE);
  assert.deepEqual(await pass(2, { frames: true }), ["close a", "shell b", "process b"]);

  // A system without these files has no figures either, and each session has to be told so.
  world.machines = { a: "", b: "" };
  for (const id of ["b", "a"]) monitors.linkLost(id);
  for (const id of ["a", "b"]) monitors.subscribe(id, PAGE);
  assert.deepEqual(await pass(2), ["close b", "shell a", "process a", "shell b", "process b"]);
});

test("a refused channel is tried three times, and reported again after a restart", async (t) => {
  const { monitors, world, pass } = startMonitors(t);
  const attempts = ["shell a", "shell a", "shell a", "shell-open-failed"];
  world.refusesShell = true;
  monitors.subscribe("a", PAGE);
  assert.deepEqual(await pass(200), attempts);
  monitors.restart("a", PAGE);
  assert.deepEqual(await pass(5), ["close a", ...attempts]);

  // Another session that shares the collector can restart it too, and is also told.
  monitors.subscribe("b", PAGE);
  assert.deepEqual(await pass(1), ["shell-open-failed"]);
  monitors.restart("b", PAGE);
  assert.deepEqual(await pass(5), ["close a", ...attempts]);

  // A tab that nobody looks at just then is told when somebody does.
  monitors.restart("a", PAGE);
  monitors.unsubscribe("a", PAGE);
  assert.deepEqual(await pass(5), ["close a", "shell a", "shell a", "shell a"]);
  monitors.subscribe("a", PAGE);
  assert.deepEqual(await pass(0), ["shell-open-failed"]);
  assert.deepEqual(await pass(400), ["close a", "shell a", "shell a", "shell a"]);
});

test("a collector waits a minute for its session, and a later start builds a new one", async (t) => {
  const { monitors, world, pass } = startMonitors(t);
  world.connected.clear();
  monitors.subscribe("a", PAGE);
  assert.deepEqual(await pass(100), ["connect-timeout", "close a"]);
  monitors.subscribe("a", PAGE);
  assert.deepEqual(await pass(50), []);
  world.connected.add("a");
  assert.deepEqual(await pass(20), ["shell a", "process a"]);
});

test("a silent process channel is reopened and then reported, and a load that is not known yet is no 0", async (t) => {
  const { monitors, records, print, pass } = startMonitors(t);
  monitors.subscribe("a", PAGE);
  await pass(2, { frames: true });
  const loadsOf = (...cpus: (number | "-")[]) => {
    print("process a", processBlock(...cpus));
    return records.at(-1)?.topProcesses.map(({ cpu }) => cpu);
  };
  assert.deepEqual(loadsOf("-", "-"), ["-", "-"]);
  assert.deepEqual(loadsOf(201, 900, 12.34), ["200.0", "12.3"]);
  assert.deepEqual(await pass(16, { frames: true }), ["process a"]);
  assert.deepEqual(await pass(16, { frames: true }), ["process a", "process-silent"]);
});

test("a process channel that the server refuses is tried again each minute, and is not silent", async (t) => {
  const { monitors, world, pass } = startMonitors(t);
  world.refusesProcesses = true;
  monitors.subscribe("a", PAGE);
  const attempts = ["process a", "process-open-failed", "process a", "process a", "process a"];
  assert.deepEqual(await pass(200, { frames: true }), ["shell a", ...attempts]);
});

for (const [what, interrupted, problem] of [
  ["a process list", "process", "process-open-failed"],
  ["a collector", "shell", "shell-open-failed"],
] as const) {
  test(`${what} that had to give up its channel at once, and does not get it back, is not awaited`, async (t) => {
    const { monitors, world, pass } = startMonitors(t);
    monitors.subscribe("a", PAGE);
    await pass(1);
    world.interrupted = interrupted;
    assert.deepEqual(await pass(3), []);
    assert.deepEqual(await pass(4), [problem]);
  });
}

test("a process list is sent once, and again to a window that joins, but not after a reconnection", async (t) => {
  const { monitors, records, print, pass } = startMonitors(t);
  monitors.subscribe("a", PAGE);
  await pass(2, { frames: true });
  records.length = 0;
  print("process a", processBlock(50, 7));
  await pass(3, { frames: true });
  monitors.subscribe("a", PAGE + 1);
  assert.deepEqual(
    records.map(({ topProcesses }) => topProcesses.length),
    [2, 0, 0, 0, 2, 2],
  );
  records.length = 0;
  monitors.linkLost("a");
  monitors.subscribe("a", PAGE);
  await pass(2, { frames: true });
  assert.ok(records.length > 0 && records.every(({ topProcesses }) => topProcesses.length === 0));
});

test("frames wait while a window moves, and all arrive afterwards", async (t) => {
  const { monitors, world, records, pass } = startMonitors(t);
  monitors.subscribe("a", PAGE);
  await pass(1, { frames: true });
  world.isMoving = true;
  assert.deepEqual(await pass(40, { frames: true, pings: true }), []);
  assert.equal(records.length, 1);
  world.isMoving = false;
  await pass(1, { frames: true });
  assert.equal(records.length, 42);
});
