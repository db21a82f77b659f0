import { fork } from "node:child_process";
import { SerialQueue } from "../utils/serial-queue.ts";

type PemKeyPair = { publicKey: string; privateKey: string };

const PROGRAM = new URL("./rsa-key-process.ts", import.meta.url);
const queue = new SerialQueue();

/**
 * A large key takes minutes and cannot be interrupted. In this process it would occupy one of the few threads that
 * write the files, and the exit would wait for it.
 */
export function generateRsaKeyPair(options: { modulusLength: number }): Promise<PemKeyPair> {
  return queue.run(
    () =>
      new Promise((resolve, reject) => {
        const child = fork(PROGRAM, { execArgv: [], stdio: ["ignore", "ignore", "ignore", "ipc"] });
        child.on("error", reject);
        child.on("exit", (code, signal) => reject(new Error(`Key generation ended early (${signal ?? code})`)));
        child.once("message", (answer: PemKeyPair | { error: string }) => {
          if ("error" in answer) reject(new Error(answer.error));
          else resolve(answer);
          child.disconnect();
        });
        child.send(options);
      }),
  );
}
