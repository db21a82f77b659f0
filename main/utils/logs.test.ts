/*
 * Runs logs.ts in child processes and checks what they leave in their log files, on their output
 * and as their exit status. A child is needed because the module reads its environment and picks
 * its file paths while it loads, and because some cases end the process. Each test passes a
 * snippet of code to runWithLogs, which waits for the child to finish before the logs are read.
 */
import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { type TestContext, test } from "node:test";

/**
 * Runs code in a separate process with its own log directory, and returns its output and a function to read its logs.
 */
function runWithLogs(t: TestContext, code: string, { debug = "1", prepare = (_directory: string) => {} } = {}) {
  const directory = fs.mkdtempSync(path.join(os.tmpdir(), "zyravik-logs-"));
  t.after(() => fs.rmSync(directory, { recursive: true }));
  // This has to happen before the child starts, since the owner of an existing log decides the
  // path as soon as the module loads.
  prepare(directory);
  const logs = JSON.stringify(path.join(import.meta.dirname, "logs.ts"));
  const { status, stdout } = spawnSync(
    process.execPath,
    ["--input-type=module", "-e", `import { debugLog, installCrashHandler, logLifeCycle } from ${logs};\n${code}`],
    { env: { ...process.env, TMPDIR: directory, TEMP: directory, ZYRAVIK_DEBUG: debug }, encoding: "utf8" },
  );
  // Gives undefined for a log that was never created, which differs from an empty one.
  const read = (name: string) => {
    const file = path.join(directory, `zyravik-${name}.log`);
    return fs.existsSync(file) ? fs.readFileSync(file, "utf8") : undefined;
  };
  return { directory, status, stdout, read };
}

/**
 * The failure is thrown from a timer, so nothing in the snippet can catch it. If the process
 * survives, the second timer reports that after 200 ms and exits with 0.
 */
const crash = (isReady: boolean, failure: string) => `
  installCrashHandler({ isReady: () => ${isReady}, showErrorBox: (...texts) => console.log(texts.join("|")) });
  setTimeout(() => { ${failure} });
  setTimeout(() => { console.log("still running"); process.exit(0); }, 200);`;

test("debug lines keep their order, also those just before an immediate exit", (t) => {
  // The loop never yields, so no flush timer can fire. Full buffers are written after 1024 and
  // 2048 lines, and the remaining 954 of the 3002 depend on the exit listener.
  const { read, stdout } = runWithLogs(
    t,
    `for (let line = 1; line <= 3000; line++) debugLog("count", String(line));
     debugLog("alone"); debugLog("tag", ""); process.exit(0);`,
  );
  const lines = read("debug")?.split("\n") ?? [];
  // The text after the last line break counts as one more, empty element.
  assert.equal(lines.length, 3003);
  assert.match(lines[0] ?? "", /^\[\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z\] \[count\] 1$/);
  assert.ok(lines.slice(0, 3000).every((line, index) => line.endsWith(`[count] ${index + 1}`)));
  assert.match(lines[3000] ?? "", /\[main\] alone$/);
  // An empty message is still a second argument, so the tag is not mistaken for the message.
  assert.match(lines[3001] ?? "", /\[tag\] $/);
  assert.match(stdout, /\[count\] 1\n/);
});

test("only the exact text 1 turns the debug log on", (t) => {
  for (const debug of ["true", "1 ", ""]) {
    assert.equal(runWithLogs(t, `debugLog("nothing")`, { debug }).read("debug"), undefined);
  }
});

test("a debug log that has grown too long keeps its later half", (t) => {
  // The first line is flushed after 100 ms and triggers the shortening, well before the second is
  // logged at 300 ms. That one arrives only if the log is opened again after the rename.
  const { read, directory } = runWithLogs(
    t,
    `debugLog("before"); setTimeout(() => debugLog("after"), 300); setTimeout(() => {}, 600);`,
    {
      prepare: (directory) => {
        // About 6.03 million bytes, which is above the limit of 5 MiB (5,242,880).
        const long = Array.from({ length: 6000 }, (_, index) => `${index} ${"x".repeat(1000)}\n`).join("");
        fs.writeFileSync(path.join(directory, "zyravik-debug.log"), long);
      },
    },
  );
  const lines = read("debug")?.split("\n") ?? [];
  // With "before" there are 6001 lines, or 6002 elements after splitting. Dropping the first 3001
  // leaves 3001, and "after" adds one.
  assert.equal(lines.length, 3002);
  assert.match(lines[0] ?? "", /^3001 /);
  assert.match(lines.at(-2) ?? "", /after$/);
  assert.deepEqual(fs.readdirSync(directory), ["zyravik-debug.log"]);
});

test("an uncaught failure ends the start, and is only recorded once the desktop is ready", (t) => {
  const early = runWithLogs(t, crash(false, `throw new Error("no place\\nto start")`));
  assert.equal(early.status, 1);
  assert.match(early.read("crash") ?? "", /^\[.+Z\] uncaughtException\nError: no place\nto start\n {4}at .+\n\n$/s);
  // This line gets written although the failure is fatal, because the handler waits for the error
  // box before it exits.
  assert.match(early.read("quit") ?? "", /^\[\d+\] UNCAUGHT: no place\nto start\n$/);
  assert.match(
    early.stdout,
    /^Zyravik 启动失败\|程序在启动阶段遇到错误，无法继续运行。\n.+\n\nno place\n\n完整信息已写入 \/ Details:\n/,
  );
  assert.doesNotMatch(early.stdout, /still running/);

  const late = runWithLogs(t, crash(true, `Promise.reject("a plain text")`));
  assert.equal(late.status, 0);
  assert.match(late.read("crash") ?? "", /^\[.+Z\] unhandledRejection\na plain text\n\n$/);
  assert.match(late.stdout, /still running/);
  assert.doesNotMatch(late.stdout, /Zyravik/);
});

test("a user whose logs would be another user's has some of his own", (t) => {
  const { read } = runWithLogs(t, `logLifeCycle("mine"); debugLog("mine");`, {
    prepare: (directory) => {
      for (const name of ["quit", "debug"]) {
        const file = path.join(directory, `zyravik-${name}.log`);
        fs.writeFileSync(file, "theirs");
        // Giving a file away takes an administrator's rights, so the test counts on user id 0,
        // which is also the suffix expected below.
        fs.chownSync(file, 20_012, 20_012);
      }
    },
  });
  assert.deepEqual([read("quit"), read("debug")], ["theirs", "theirs"]);
  assert.match(`${read("quit-0")}${read("debug-0")}`, /mine\n.+mine\n/);
});

test("logs in the shared temporary directory are never written through what others prepared", (t) => {
  const { directory, read, status } = runWithLogs(t, `logLifeCycle("one"); logLifeCycle("two"); debugLog("three");`, {
    prepare: (directory) => {
      fs.writeFileSync(path.join(directory, "precious"), "untouched");
      // Opening the log does not follow the link, so both life cycle lines are dropped without an
      // exception.
      fs.symlinkSync("precious", path.join(directory, "zyravik-quit.log"));
      fs.writeFileSync(path.join(directory, "zyravik-debug.log"), "", { mode: 0o666 });
    },
  });
  assert.equal(status, 0);
  assert.equal(fs.readFileSync(path.join(directory, "precious"), "utf8"), "untouched");
  assert.match(read("debug") ?? "", /three/);
  // The existing file is still used, but its access is narrowed when it is opened.
  assert.equal(fs.statSync(path.join(directory, "zyravik-debug.log")).mode & 0o777, 0o600);
});
