/**
 * A far-away network on this machine: passes connections on to a port and holds every byte back for a while, in each
 * direction. It runs in a thread of its own, so that it neither slows its test down nor is slowed down by it.
 */
import { connect, createServer, type Socket } from "node:net";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";
import type { Scope } from "./ssh-server.ts";

export async function startDelayRelay(
  scope: Scope,
  target: { port: number; delayMs: number },
): Promise<{ host: string; port: number }> {
  const relay = new Worker(new URL(import.meta.url), { workerData: { delayRelay: target } });
  scope.after(() => relay.terminate());
  const port = await new Promise<number>((resolve, reject) => {
    relay.once("message", resolve);
    relay.once("error", reject);
  });
  return { host: "127.0.0.1", port };
}

/** So much may be on its way in one direction; a real line of some hundred MB/s holds less. */
const CAPACITY = 64 * 1024 * 1024;

function passOn(from: Socket, to: Socket, delayMs: number): void {
  const onTheWay: { arrival: number; data: Buffer | null }[] = [];
  let length = 0;
  let isWaiting = false;

  const deliver = () => {
    isWaiting = false;
    to.cork();
    while (onTheWay[0] && onTheWay[0].arrival <= performance.now()) {
      const { data } = onTheWay.shift() ?? { data: null };
      if (data === null) to.end();
      else {
        length -= data.length;
        to.write(data);
      }
    }
    to.uncork();
    if (from.isPaused() && length < CAPACITY && to.writableLength < CAPACITY) from.resume();
    if (onTheWay[0]) waitFor(onTheWay[0].arrival);
  };
  const send = (data: Buffer | null) => {
    onTheWay.push({ arrival: performance.now() + delayMs, data });
    length += data?.length ?? 0;
    if (length + to.writableLength >= CAPACITY) from.pause();
    if (!isWaiting) waitFor(performance.now() + delayMs);
  };
  function waitFor(arrival: number): void {
    isWaiting = true;
    setTimeout(deliver, Math.max(0, arrival - performance.now()));
  }
  from.on("data", send);
  from.on("end", () => send(null));
  from.on("error", () => to.destroy());
  from.on("close", () => {
    if (!from.readableEnded) to.destroy();
  });
  to.on("drain", () => {
    if (from.isPaused() && length < CAPACITY) from.resume();
  });
}

if (!isMainThread && workerData?.delayRelay) {
  const { port, delayMs } = workerData.delayRelay as { port: number; delayMs: number };
  const server = createServer({ allowHalfOpen: true, noDelay: true }, (near) => {
    const far = connect({ port, host: "127.0.0.1", allowHalfOpen: true, noDelay: true });
    passOn(near, far, delayMs);
    passOn(far, near, delayMs);
  });
  server.listen(0, "127.0.0.1", () => {
    const address = server.address();
    parentPort?.postMessage(typeof address === "object" && address ? address.port : 0);
  });
}
