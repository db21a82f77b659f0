import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { monitorRecord, topProcess } from "../../tests/support/monitor-samples.ts";
import { MonitorDataPipeline } from "./data-pipeline.ts";
import { useMonitorStore } from "./monitor-store.ts";
import { formatNetworkScale, layOutChart } from "./panel/chart-layout.ts";

function startPipeline(t: TestContext) {
  t.mock.timers.enable({ apis: ["Date", "setTimeout"], now: 1_000_000 });
  t.mock.method(performance, "now", () => Date.now());
  useMonitorStore.setState(useMonitorStore.getInitialState());
  const writes = t.mock.fn();
  t.after(useMonitorStore.subscribe(writes));
  const pass = (milliseconds: number) => {
    for (let passed = 0; passed < milliseconds; passed += 10) t.mock.timers.tick(10);
  };
  return { pipeline: new MonitorDataPipeline(["a", "b"]), writes: writes.mock, pass };
}

const historyOf = (sessionId: string) => useMonitorStore.getState().getSessionHistory(sessionId);

test("the records of all sessions make one write, and a paused collector one empty bar each second", (t) => {
  const { pipeline, writes, pass } = startPipeline(t);
  for (const uptime of [1, 2, 3]) {
    for (const sessionId of ["a", "b", "lost"]) pipeline.receive(sessionId, monitorRecord({ uptime }));
    pass(40);
  }
  assert.equal(writes.callCount(), 1);
  assert.equal(useMonitorStore.getState().monitorData.get("lost")?.uptime, 3);
  pass(4000);
  assert.deepEqual(
    historyOf("a").netBars.map(({ rx }) => rx),
    [2048, 2048, null, null],
  );
  assert.deepEqual(historyOf("lost").netBars, []);
});

test("only a new process list ends the problem of a silent process collector", (t) => {
  const { pipeline, pass } = startPipeline(t);
  const problem = () => useMonitorStore.getState().channelProblem.get("a");
  pipeline.receive("a", monitorRecord({ topProcesses: [topProcess("p1", 1)] }));
  pipeline.receive("a", monitorRecord({ topProcesses: [topProcess("p2", 2)] }));
  pipeline.flush();
  useMonitorStore.getState().setChannelProblem("a", "process-silent");
  // The other figures go on, each with the list that was last shown; the second list is shown only now.
  for (let second = 0; second < 3; second++) {
    pipeline.receive("a", monitorRecord({ topProcesses: [] }));
    pass(1000);
  }
  assert.equal(problem(), "process-silent");
  pipeline.receive("a", monitorRecord({ topProcesses: [topProcess("p3", 3)] }));
  pass(200);
  assert.equal(problem(), undefined);
});

test("a process list that is missing too does not hide that no figures come at all", () => {
  useMonitorStore.setState(useMonitorStore.getInitialState());
  const { setChannelProblem } = useMonitorStore.getState();
  for (const reason of ["process-open-failed", "shell-open-failed", "process-open-failed"] as const) {
    setChannelProblem("a", reason);
  }
  assert.equal(useMonitorStore.getState().channelProblem.get("a"), "shell-open-failed");
});

test("the time in which a window was hidden, or its timers were held back, is a gap in the chart", (t) => {
  const { pipeline, writes, pass } = startPipeline(t);
  pipeline.receive("a", monitorRecord());
  pass(3000);
  t.mock.timers.tick(10_000);
  pass(1500);
  pipeline.setHidden(true);
  const writesBefore = writes.callCount();
  pipeline.receive("a", monitorRecord());
  pass(60_000);
  assert.equal(writes.callCount(), writesBefore);
  pipeline.setHidden(false);
  pass(1500);
  const { bars, gaps, axisMax } = layOutChart(historyOf("a").netBars, 100);
  assert.deepEqual([bars.length, gaps.map(({ seconds }) => seconds), axisMax], [6, [10, 62], 2048]);
});

test("the scale comes only from bars that are in sight and not warming up", () => {
  const bars = Array.from({ length: 100 }, (_, id) => {
    const at = id * 1000 + Math.floor(id / 30) * 5000 + (id > 70 ? 5000 : 0);
    return { id, iface: "eth0", rx: 100 - id, tx: id === 99 ? 5000 : 0, warm: id === 99, at };
  });
  const layout = layOutChart(bars, 150);
  assert.deepEqual([layout.bars.length, layout.axisMax], [69, 69]);
  const silent = bars.map((bar) => ({ ...bar, rx: 0 }));
  assert.equal(layOutChart(silent, 150).axisMax, 0);
});

test("the lines of the scale can be told apart", () => {
  const rates = [2304, 1536, 768, 1023.6, 1024 ** 2 - 1, 1.5 * 1024 ** 2];
  assert.deepEqual(rates.map(formatNetworkScale), ["2.3K/s", "1.5K/s", "768B/s", "1.0K/s", "1.0M/s", "1.5M/s"]);
});

test("the process list changes once a second at most, and its order only for a clear lead", (t) => {
  const { pipeline, pass } = startPipeline(t);
  const shown = () => historyOf("a").topProcesses.map(({ name, cpu }) => `${name} ${cpu}`);
  const receive = (web: number, db: number) => {
    const topProcesses = [topProcess("idle", 0, 900), topProcess("db", db), topProcess("web", web)];
    pipeline.receive("a", monitorRecord({ topProcesses }));
    pass(300);
  };
  receive(4.5, 1);
  receive(4.5, 9);
  receive(4.5, 5);
  assert.deepEqual(shown(), ["web 4.5", "db 1.0", "idle 0.0"]);
  pipeline.receive("a", monitorRecord());
  pass(1200);
  assert.deepEqual(shown(), ["web 4.5", "db 5.0", "idle 0.0"]);
  receive(4.5, 5.5);
  assert.deepEqual(shown(), ["db 5.5", "web 4.5", "idle 0.0"]);
});
