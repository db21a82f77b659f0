import { spawn } from "node:child_process";
import { withUtf8 } from "./locale.ts";

export interface ProgramResult {
  code: number | null;
  output: string;
  errorOutput: string;
}

/** Runs a program of the system to its end. It fails only when the program cannot be started, or is aborted. */
export function runProgram(
  program: string,
  args: string[],
  environment: Record<string, string> = {},
  { signal, onStart }: { signal?: AbortSignal; onStart?(processId: number): void } = {},
): Promise<ProgramResult> {
  return new Promise((resolve, reject) => {
    const env = { ...withUtf8(process.env), ...environment };
    const child = spawn(program, args, { stdio: ["ignore", "pipe", "pipe"], env, signal, windowsHide: true });
    if (child.pid) onStart?.(child.pid);
    const texts = { output: "", errorOutput: "" };
    child.stdout.setEncoding("utf8").on("data", (text) => {
      texts.output += text;
    });
    child.stderr.setEncoding("utf8").on("data", (text) => {
      texts.errorOutput += text;
    });
    child.on("error", reject);
    child.on("close", (code) => resolve({ code, ...texts }));
  });
}
