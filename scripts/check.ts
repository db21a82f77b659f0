/*
 * Starts the checks as child processes at the same time and prints the result of each as it ends,
 * with its output only if it failed. One failure is enough for a failing exit code.
 */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import path from "node:path";

/** Everything that can be said about the code without running it. The checks run side by side. */
const CHECKS = {
  "format and lint": ["biome", "check"],
  types: ["tsc", "--noEmit"],
  imports: ["node", "scripts/check-imports.ts"],
  "file calls": ["node", "scripts/check-file-calls.ts"],
  "file changes": ["node", "scripts/check-file-changes.ts"],
  texts: ["node", "scripts/check-texts.ts"],
};

const root = path.dirname(import.meta.dirname);
const programs = path.join(root, "node_modules", ".bin");

/**
 * A failing check still resolves, with its code; only a program that cannot be started rejects.
 */
function run([program = "", ...args]: string[]): Promise<{ code: number | null; output: string }> {
  return new Promise((resolve, reject) => {
    // The child writes into a pipe and would not see the terminal, so it is told whether colours
    // are wanted.
    const environment = { ...process.env, FORCE_COLOR: process.stdout.isTTY ? "1" : "0" };
    const child = spawn(path.join(programs, program), args, {
      cwd: root,
      env: environment,
      shell: process.platform === "win32",
    });
    let output = "";
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding("utf8").on("data", (text) => {
        output += text;
      });
    }
    child.on("error", reject);
    // close comes after both streams have ended, unlike exit, so the output is complete.
    child.on("close", (code) => resolve({ code, output }));
  });
}

const results = Object.entries(CHECKS)
  .filter(([, [, file = ""]]) => !file.startsWith("scripts/") || existsSync(path.join(root, file)))
  .map(async ([name, command]) => {
    const { code, output } = await run(command);
    console.log(code === 0 ? `✔ ${name}` : `✖ ${name}\n${output}`);
    return code === 0;
  });
if (!(await Promise.all(results)).every(Boolean)) process.exitCode = 1;
