import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { existsSync, mkdirSync, readdirSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import { createHome } from "../tests/support/browser.ts";
import { startDisplay } from "../tests/support/display.ts";
import { waitUntil } from "../tests/support/wait.ts";

test("the package runs where it is unpacked, and keeps its data there", async (t) => {
  const home = createHome(t);
  const output = path.join(home, "output");
  execFileSync(process.execPath, [path.join(import.meta.dirname, "package.ts"), output], { stdio: "pipe" });
  const place = path.join(home, "a place of its own");
  mkdirSync(place);
  const [archive = ""] = readdirSync(output).filter((name) => name.endsWith(".tar.gz"));
  execFileSync("tar", ["-xzf", path.join(output, archive), "-C", place]);
  const program = path.join(place, archive.replace(".tar.gz", ""));

  const display = await startDisplay(t);
  const application = spawn(path.join(program, "zyravik"), [], {
    stdio: ["ignore", "ignore", "inherit"],
    env: { PATH: process.env.PATH, HOME: home, TMPDIR: home, DISPLAY: display.name },
  });
  const ended = new Promise<number | null>((resolve) => application.on("exit", resolve));
  t.after(() => application.kill("SIGKILL"));
  await waitUntil(() => {
    assert.equal(application.exitCode, null);
    return existsSync(path.join(program, "data", "settings.json"));
  });
  await waitUntil(() => {
    try {
      return display.input("search", "--onlyvisible", "--name", "^Zyravik$");
    } catch {
      return false; // no such window yet
    }
  });
  application.kill("SIGTERM");
  assert.equal(await ended, 0);
});
