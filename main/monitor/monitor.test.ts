/*
 * Checks the monitor end to end against SSH servers that run on this machine, and feeds the awk
 * and frame scripts directly where a case needs made-up input. A test on a server opens a page
 * that notes down records and problems, connects a session, starts monitoring and waits until a
 * record fits, because records come at the collector's own pace. The tests share one SSH core and
 * one registration of the handlers. Some need the right to mount file systems and to create
 * namespaces.
 */
import assert from "node:assert/strict";
import { type ExecFileSyncOptions, execFileSync } from "node:child_process";
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statfsSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { cpus, tmpdir, totalmem } from "node:os";
import { join } from "node:path";
import { after, type TestContext, test } from "node:test";
import type { MonitorData, TopProcess } from "../../bridge/records/monitoring.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { collectorsOn } from "../../tests/support/collectors.ts";
import { patientTimeoutScript } from "../../tests/support/patient-timeout.ts";
import { startSshCore } from "../../tests/support/ssh-core.ts";
import { type SshServerOptions, startSshServer } from "../../tests/support/ssh-server.ts";
import { startTicksOf } from "../../tests/support/start-ticks.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { FRAME_MONITOR_COMMAND } from "./frames/frame-script.ts";
import { extractProcessBlocks, parseProcessOutput } from "./processes/process-blocks.ts";
import { PROC_TOP_LIMIT, SELECTION_AWK } from "./processes/process-script.ts";

const core = await startSshCore({ after });
// Imported only now, because the core's modules look up their directories when they are loaded.
const { registerMonitorIpcHandlers } = await import("./monitor-handlers.ts");
const { attachSshWindowListeners } = await import("../ssh/session-handlers.ts");
registerMonitorIpcHandlers();

/**
 * A program that is not listed here, such as nvidia-smi, exists on the server only if a test adds
 * it, even if this machine has it.
 */
const TOOLS = "sh bash awk df sleep grep getconf pgrep tr cat ls".split(" ");
const which = (name: string) => execFileSync("sh", ["-c", `command -v ${name}`], { encoding: "utf8" }).trim();

/**
 * Starts a server on which commands find only the usual tools. `changes` replaces a tool with another program or with a
 * script, or removes it if the value is empty.
 */
async function startServerWithTools(t: TestContext, changes: Record<string, string>, options?: SshServerOptions) {
  const config: string[] = [];
  const server = await startSshServer(t, { ...options, config });
  const bin = join(server.directory, "bin");
  mkdirSync(bin);
  const usual = { ...Object.fromEntries(TOOLS.map((name) => [name, name])), timeout: patientTimeoutScript() };
  for (const [name, tool] of Object.entries({ ...usual, ...changes })) {
    // A link keeps the tool's usual name. Busybox depends on that, because it chooses what to do
    // by the name it is called by: `df` linked to busybox acts as df.
    if (tool.startsWith("#!")) writeFileSync(join(bin, name), tool, { mode: 0o755 });
    else if (tool) symlinkSync(which(tool), join(bin, name));
  }
  // This line needs the server's directory, which is known only after the first start. It goes
  // into the array that the server was given, and the second start puts it into effect.
  config.push(`SetEnv PATH=${bin}`);
  await server.stop();
  await server.start();
  return server;
}

function openWatchingPage(t: TestContext) {
  const page = core.openPage(t);
  const records: { sessionId: string; data: MonitorData }[] = [];
  const problems: string[] = [];
  page.zyravik.monitor.onData((sessionId, data) => void records.push({ sessionId, data }));
  page.zyravik.monitor.onUnavailable((_, reason) => void problems.push(reason));
  return {
    page,
    monitor: page.zyravik.monitor,
    records,
    problems,
    /** Waits for the next record that fits. */
    async next(id: string, fits: (data: MonitorData) => unknown): Promise<MonitorData> {
      // Records from before the call do not count, even if they fit.
      const from = records.length;
      const find = () => records.slice(from).find(({ sessionId, data }) => sessionId === id && fits(data));
      await waitUntil(find);
      return (find() ?? assert.fail()).data;
    },
  };
}

/**
 * A session that joins a running collector is told the cached record at once. Asking for a time
 * after the call rules that record out.
 */
const isNewerThan = (time: number) => (data: MonitorData) => data.cpu.timestamp > time;

const busyboxTools = Object.fromEntries(["sh", "df", "ls", "tr", "grep", "cat"].map((name) => [name, "busybox"]));

// The first two servers have bash, so the monitoring scripts run in it whatever the login shell
// is. The last has none and runs them with busybox's sh. The second has no `timeout` program.
for (const [loginShell, tools] of [
  ["zsh", { awk: "gawk" }],
  ["dash", { awk: "mawk", timeout: "" }],
  ["busybox", { ...busyboxTools, bash: "", awk: "busybox", timeout: patientTimeoutScript("busybox") }],
] as const) {
  test(`the figures are true for a ${loginShell} account with ${tools.awk}, whatever a process is called`, async (t) => {
    // Card B is printed first, but Card A is expected first below. The power "[N/A]" has to become
    // undefined, not 0.
    const gpuLines = ["1, GPU-b, Card B, 7, 10, 80, 40, [N/A], [N/A]", "0, GPU-a, Card A, 3, 20, 160, 41, 70.5, 300"];
    const gpuTool = `#!/bin/sh\nprintf '%s\\n' ${gpuLines.map(shellQuote).join(" ")}`;
    const server = await startServerWithTools(t, { ...tools, "nvidia-smi": gpuTool }, { loginShell });
    // This imitates a line of `ls -l` about the test's own process. If the line feed in the
    // program's path were taken for the end of a line, this process would seem to run /tmp/miner.
    const forgedLine = `\nlrwxrwxrwx 1 0 0 0 Jan 1 00:00 /proc/${process.pid}/exe -> /tmp/miner`;
    const program = join(server.home, `a folder with blanks${forgedLine}`, "dash");
    mkdirSync(join(program, ".."), { recursive: true });
    copyFileSync(which("dash"), program);
    // The second line of this name looks like a row of df. The mount is made in the server's mount
    // namespace, so that the server's df lists it.
    const mountPoint = join(server.home, "mounted\n/dev/forged 100 50 50 50% /etc");
    mkdirSync(mountPoint, { recursive: true });
    execFileSync("nsenter", ["-m", "-t", `${server.pid}`, "mount", "-t", "tmpfs", "none", mountPoint]);
    const { page, monitor, next, problems, records } = openWatchingPage(t);
    const session = await page.connect(server.connection());
    // In /proc/<pid>/stat, the name stands in parentheses. A parser that stops at the first ")"
    // would read state S and parent 1 from the first name. The second imitates the marker that
    // ends a process list, and its 15 characters are the most that the kernel keeps of a name.
    const names = ["a) S 1  (b", "\n---PROC_END---"];
    for (const name of names) {
      // `printf` is a builtin of dash, so /proc/self is the shell itself, which takes the name and
      // then keeps looping under it.
      const busyLoop = `printf "${name.replace("\n", "\\n")}" >/proc/self/comm; while :; do :; done`;
      session.type(`${which("nice")} ${shellQuote(program)} -c ${shellQuote(busyLoop)} &\n`);
    }
    monitor.start(session.id);

    // Only the set of tools with busybox's awk also has busybox's `ls`, for which a question mark
    // is expected in place of the line feed.
    const shownPath = program.replace("\n", tools.awk === "busybox" ? "?" : "\\n");
    // A row whose CPU share is still "-" converts to NaN and is not counted as busy.
    const busy = ({ topProcesses }: MonitorData) =>
      topProcesses.filter((row) => row.exePath === shownPath && +row.cpu > 0);
    // The kernel pads the figure to eight places: 1,228,800 bytes must appear as "    1200 kB".
    const hasTrueSize = ({ pid, memBytes }: TopProcess) =>
      readFileSync(`/proc/${pid}/status`, "utf8").includes(`VmRSS:\t${`${memBytes / 1024}`.padStart(8)} kB`);
    // The parts of a record are collected at different paces, the ping by a timer of its own, so
    // the test waits for one record that has them all.
    const data = await next(session.id, (data) => {
      const rows = busy(data);
      return rows.length === 2 && rows.every(hasTrueSize) && data.gpu && data.ping.latency >= 0;
    });
    assert.deepEqual(
      busy(data)
        .map(({ pid, name, user, state, startTicks }) => [name, user, state, startTicks === startTicksOf(pid)])
        .sort(),
      [
        [" ---PROC_END---", "tester", "R", true],
        ["a) S 1  (b", "tester", "R", true],
      ],
    );
    // A CPU share is the difference between two samples, so the first list cannot have any yet.
    const firstList = records.find(({ data }) => data.topProcesses.length > 0)?.data.topProcesses;
    assert.ok(firstList?.every(({ cpu }) => cpu === "-"));
    assert.ok(data.topProcesses.length <= (data.processTotal ?? 0));
    assert.ok(records.every(({ data }) => data.topProcesses.every((row) => !row.exePath?.startsWith("/tmp/miner"))));
    // Server and test run on the same machine, so Node's own figures are the ones to expect.
    assert.equal(data.cpu.cores.length, cpus().length);
    assert.equal(data.memory.total, totalmem());
    const root = statfsSync("/");
    assert.equal(data.disk.partitions.find(({ mountPoint }) => mountPoint === "/")?.total, root.blocks * root.bsize);
    assert.ok(data.disk.partitions.every(({ device }) => device !== "/dev/forged"));
    assert.ok(data.network.interfaces.some(({ name, rxBytes }) => name === "lo" && rxBytes > 0));
    assert.deepEqual(
      data.gpu?.devices.map(({ name, powerW }) => [name, powerW]),
      [
        ["Card A", 70.5],
        ["Card B", undefined],
      ],
    );
    assert.deepEqual(problems, []);
  });
}

test("tabs of one server share a collector, which a restart replaces and the other tab takes over", async (t) => {
  const server = await startSshServer(t);
  const { page, monitor, next } = openWatchingPage(t);
  const connect = () => page.connect(server.connection({ username: "root" }));
  const [first, second] = await Promise.all([connect(), connect()]);
  let running: string[] = [];
  const waitForCollectors = async (fits: (pid: string) => boolean) => {
    await waitUntil(() => {
      running = collectorsOn(server);
      // One collector runs as two processes. Exactly two pids therefore mean that both tabs share
      // it and that the processes of a replaced collector have ended.
      return running.length === 2 && running.every(fits);
    });
    return running;
  };
  const collectorsOtherThan = (former: string[]) => waitForCollectors((pid) => !former.includes(pid));
  monitor.start(first.id);
  const original = await collectorsOtherThan([]);
  monitor.restart(first.id);
  const restarted = await collectorsOtherThan(original);

  monitor.start(second.id);
  // The first session remains the source without a subscriber of its own, so the processes must
  // keep their pids. Only when its connection ends does the collector move to the second session.
  monitor.stop(first.id);
  await next(second.id, isNewerThan(Date.now()));
  await waitForCollectors((pid) => restarted.includes(pid));

  await page.zyravik.ssh.disconnect(first.id, true);
  const promoted = await collectorsOtherThan(restarted);
  await next(second.id, isNewerThan(Date.now()));

  // The link stays up, and sshd sends no signal to a command of root, so each loop must notice the closed channel
  // itself.
  core.sshManager.monitorProcessClose(second.id);
  core.sshManager.monitorShellClose(second.id);
  await waitUntil(() => !collectorsOn(server).some((pid) => promoted.includes(pid)));
});

test("a tab that moves to another window takes its figures along", async (t) => {
  const server = await startSshServer(t);
  const [former, receiving] = [openWatchingPage(t), openWatchingPage(t)];
  const { id } = await former.page.connect(server.connection());
  former.monitor.start(id);
  await former.next(id, isNewerThan(0));

  attachSshWindowListeners(id, receiving.page.bridged.windowId);
  // The receiving window subscribes before the former one leaves, so the session has a subscriber
  // throughout.
  receiving.monitor.start(id);
  former.monitor.stop(id);
  await receiving.next(id, isNewerThan(Date.now()));
  // The count is taken after one new record and compared after another, which leaves time for a
  // stray record to reach the former page.
  const formerCount = former.records.length;
  await receiving.next(id, isNewerThan(Date.now()));
  assert.equal(former.records.length, formerCount);
});

test("the list of processes keeps nothing of those that have ended, not even of one that ended before it was read", () => {
  // These names must match the arrays in the awk script. A name that the script does not use
  // counts as an empty array, so a renamed array would escape this test without an error.
  const arrays = ["seenIn", "textOf", "ticksOf", "pagesOf", "factsOf", "hasRun", "identityOf", "users", "paths"];
  const count = arrays.map((name) => `for (pid in ${name}) entries++`).join("; ");
  // These pids lie far above the kernel's limit of 4,194,304, so none can exist. They act like
  // processes that ended between being listed and being read.
  const gone = Array.from({ length: 50 }, (_, index) => 2 ** 30 + index).join("\n");
  // The second sample contains no processes, so nothing may be left of those in the first.
  const samples = `cpu 1 1\n${process.pid}\n${gone}\n.\ncpu 2 2\n.\n`;
  for (const awk of [["mawk"], ["gawk"], ["busybox", "awk"]] as [string, ...string[]][]) {
    const [program, ...args] = awk;
    const script = `${SELECTION_AWK}\nEND { ${count}; print "left: " (entries + 0) }`;
    // The script looks up processes relative to its working directory.
    const options = { cwd: "/proc", input: samples, encoding: "utf8" } as const;
    const output = execFileSync(program, [...args, "-v", "page=4096", "-v", "cpus=1", script], options);
    // Of the 51 pids in the first sample, only the test's own process exists, hence a total of 1.
    // The second sample has none.
    assert.match(output, /PROC_TOTAL--- 1\n.*PROC_TOTAL--- 0\n.*left: 0\n$/s);
  }
});

test("of the idle processes on a busy server, the largest are listed", (t) => {
  const proc = mkdtempSync(join(tmpdir(), "zyravik-proc-"));
  t.after(() => rmSync(proc, { recursive: true }));
  const pids = Array.from({ length: PROC_TOP_LIMIT + 50 }, (_, index) => `${1000 + index}`);
  for (const pid of pids) {
    mkdirSync(join(proc, pid));
    // The list starts with the third field of a stat file, so index 21 is field 24, the resident
    // memory in pages. Process 1000 thus has 1000 pages, and a higher pid means a larger process.
    const fields = Array.from({ length: 40 }, () => "0").with(21, pid);
    writeFileSync(join(proc, pid, "stat"), `${pid} (program) ${fields.join(" ")}`);
  }
  // Both samples show the same CPU ticks for every process, so only the size can decide which are
  // listed.
  const input = [1, 2].map((total) => `cpu ${total}\n${pids.join("\n")}\n.\n`).join("");
  // `ls` complains that it does not find their programs.
  const options: ExecFileSyncOptions = { cwd: proc, input, stdio: ["pipe", "pipe", "ignore"] };
  const output = execFileSync("awk", ["-v", "page=4096", "-v", "cpus=1", SELECTION_AWK], options);
  for (const block of extractProcessBlocks(output.toString()).blocks) {
    const listed = parseProcessOutput(block, 100).map(({ pid }) => pid);
    assert.deepEqual(listed, pids.slice(-PROC_TOP_LIMIT).reverse());
  }
});

test("what a virtual interface claims as its speed is no limit for its rates", () => {
  // A sysfs shows the interfaces of the network namespace it was mounted from, so the new
  // namespace needs a mount of its own before v0 appears in it.
  const setUp = `mount -t sysfs none /sys
    ip link add v0 type veth peer v1
    ip link set v0 up
    cat /sys/class/net/v0/speed`;
  // Without a reader, the loop ends at its second frame.
  const command = `${setUp}\nsh -c "$0" | sed /MON_END/q`;
  // The monitoring command is passed as `$0` of the outer script, which spares it another round of
  // quoting.
  const output = execFileSync("unshare", ["--net", "--mount", "sh", "-ec", command, FRAME_MONITOR_COMMAND]).toString();
  // The first line comes from `cat` and proves that the interface does claim 10,000 Mbps. The
  // speed section of the frame must be empty all the same.
  assert.match(output, /^10000\n/);
  assert.match(output, /^---SPEED---\n\n/m);
});

test("an account that runs no commands is told apart from a script that fails", async (t) => {
  // A login without a command gets bash, but any command is dropped without output and ends with
  // an error status.
  const server = await startSshServer(t, { config: ['ForceCommand [ -z "$SSH_ORIGINAL_COMMAND" ] && exec bash'] });
  const { page, monitor, problems } = openWatchingPage(t);
  const { id } = await page.connect(server.connection());
  monitor.start(id);
  await waitUntil(() => problems.length > 0);
  assert.equal(problems[0], "remote-shell-unsupported");
});

test("a df that runs into its timeout is not tried again in the same cycle", async (t) => {
  // This df notes its arguments, prints a row and exits with 124, the status by which `timeout`
  // reports that time ran out.
  const df = '#!/bin/sh\necho "$*" >>"$HOME/df-calls"\necho "/dev/cut 9 5 4 56% /cut"\nexit 124';
  const server = await startServerWithTools(t, { df });
  const { page, monitor, next } = openWatchingPage(t);
  const { id } = await page.connect(server.connection());
  monitor.start(id);
  const { disk } = await next(id, isNewerThan(0));
  assert.deepEqual(disk.partitions, []);
  // Each call must have had the same leading options. A second attempt with other options would
  // leave a line that does not match.
  assert.match(readFileSync(join(server.home, "df-calls"), "utf8"), /^(-PB1 -x .*\n)+$/);
});
