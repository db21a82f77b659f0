/**
 * A far-away or a slow network on this machine: passes connections on to a port, holds every byte back for a while, in
 * each direction, and lets only so many through. It runs in a thread of its own, so that it and its test do not slow
 * each other down.
 */
import { connect, createServer, type Socket } from "node:net";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";
import type { Scope } from "./ssh-server.ts";

export interface RelayTarget {
  port: number;
  delayMs: number;
  bytesPerSec?: number;
}

export async function startDelayRelay(scope: Scope, target: RelayTarget): Promise<{ host: string; port: number }> {
  const relay = new Worker(new URL(import.meta.url), { workerData: { delayRelay: target } });
  scope.after(() => relay.terminate());
  const port = await new Promise<number>((resolve, reject) => {
    relay.once("message", resolve);
    relay.once("error", reject);
  });
  return { host: "127.0.0.1", port };
}

/** So much may be in flight in one direction; a real line of some hundred MB/s holds less. */
const MAX_CAPACITY = 64 * 1024 * 1024;

function passOn(from: Socket, to: Socket, { delayMs, bytesPerSec = Number.POSITIVE_INFINITY }: RelayTarget): void {
  const capacity = Math.min(MAX_CAPACITY, bytesPerSec / 10);
  let freeAt = 0;
  const inFlight: { arrival: number; data: Buffer | null }[] = [];
  let length = 0;
  let isWaiting = false;

  const deliver = () => {
    isWaiting = false;
    to.cork();
    while (inFlight[0] && inFlight[0].arrival <= performance.now()) {
      const { data } = inFlight.shift() ?? { data: null };
      if (data === null) to.end();
      else {
        length -= data.length;
        to.write(data);
      }
    }
    to.uncork();
    if (from.isPaused() && length < capacity && to.writableLength < capacity) from.resume();
    if (inFlight[0]) waitFor(inFlight[0].arrival);
  };
  const send = (data: Buffer | null) => {
    freeAt = Math.max(freeAt, performance.now()) + ((data?.length ?? 0) / bytesPerSec) * 1000;
    inFlight.push({ arrival: freeAt + delayMs, data });
    length += data?.length ?? 0;
    if (length + to.writableLength >= capacity) from.pause();
    if (!isWaiting) waitFor(freeAt + delayMs);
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
    if (from.isPaused() && length < capacity) from.resume();
  });
}

if (!isMainThread && workerData?.delayRelay) {
  const target = workerData.delayRelay as RelayTarget;
  const server = createServer({ allowHalfOpen: true, noDelay: true }, (near) => {
    const far = connect({ port: target.port, host: "127.0.0.1", allowHalfOpen: true, noDelay: true });
    passOn(near, far, target);
    passOn(far, near, target);
  });
  server.listen(0, "127.0.0.1", () => {
    const address = server.address();
    parentPort?.postMessage(typeof address === "object" && address ? address.port : 0);
  });
}
