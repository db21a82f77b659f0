import assert from "node:assert/strict";
import { test } from "node:test";
import { type FrameOptions, frameText, parseFrames } from "../../../tests/support/monitor-samples.ts";
import { extractMonitorFrames } from "./frame-format.ts";

test("frames are found however the text is cut, and a damaged one costs only itself", () => {
  const text = [
    "Welcome!\n",
    frameText(0),
    frameText(1).slice(40),
    frameText(2).replace("END--- 2", "END--- 7"),
    frameText(3, { disks: "/dev/a 8 4 4 50% /mnt/---MON_END--- 3--- ---S1---" }),
  ].join("");
  for (const chunkLength of [1, 17, text.length]) {
    const found: string[] = [];
    let rest = "";
    for (let at = 0; at < text.length; at += chunkLength) {
      const result = extractMonitorFrames(rest + text.slice(at, at + chunkLength));
      found.push(...result.frames.map(({ frame }) => frame.slice(0, 6)));
      rest = result.rest;
    }
    assert.deepEqual(found, ["MON2 0", "MON2 3"]);
  }
  assert.equal(parseFrames(text)[1]?.disk?.partitions[0]?.mountPoint, "/mnt/---MON_END--- 3--- ---S1---");
});

test("the first frame cannot measure the CPU, and repeated or incomplete frames are ignored", () => {
  const incomplete = [frameText(2).replace("MemTotal", "Other"), frameText(3).replace("---S1---\n", "")];
  const late = frameText(4, { uptimeMs: 90_007_000, dtMs: 6000, ticks: { busy: 565, idle: 135 } });
  const frames = parseFrames([frameText(0), frameText(1), frameText(1), ...incomplete, late].join(""));
  assert.deepEqual(
    frames.map(({ cpu, memory, disk }) => [cpu.usage, cpu.cores, cpu.sampleWindowMs, memory.usagePercent, disk]),
    [
      [0, [0, 0], 0, 50, undefined],
      [25, [25, 25], 1000, 50, undefined],
      [90, [90, 90], 6000, 50, undefined],
    ],
  );
});

test("all of a large server's CPUs count", () => {
  const cpus = Array.from({ length: 768 }, (_, index) => `cpu${index} 1 0 0 1`).join("\n");
  const [figures] = parseFrames(frameText(0).replace(/^cpu0.*\ncpu1.*$/m, cpus));
  assert.equal(figures?.cpu.cores.length, 768);
});

for (const [rule, frames, rates] of [
  ["follow the server's clock", [{}, { uptimeMs: 90_001_250, dtMs: 1250, bytes: 2500 }], [0, 2000]],
  [
    "are true over the time that a stalled server took",
    [{}, { uptimeMs: 90_012_000, dtMs: 12_000, bytes: 24_000 }],
    [0, 2000],
  ],
  [
    "keep their base over a frame that came too soon",
    [{}, { uptimeMs: 90_000_200, dtMs: 200, bytes: 2000 }, { uptimeMs: 90_001_200, bytes: 2400 }],
    [0, 0, 2000],
  ],
  ["are zero once when a counter steps back", [{ bytes: 9000 }, { bytes: 100 }, { bytes: 600 }], [0, 0, 500]],
  ["never exceed the link", [{ speeds: "eth0 1 lo -1 " }, { bytes: 200_000 }, { bytes: 300_000 }], [0, 0, 100_000]],
] satisfies [string, FrameOptions[], number[]][]) {
  test(`rates ${rule}`, () => {
    const figures = parseFrames(frames.map((options, seq) => frameText(seq, options)).join(""));
    assert.deepEqual(
      figures.map(({ network }) => network.interfaces[1]?.rxRate),
      rates,
    );
  });
}

test("a script that had to start anew goes on with its first frame", () => {
  const frames = [frameText(40), frameText(41), frameText(0), frameText(1, { ticks: { busy: 50, idle: 50 } })];
  assert.deepEqual(
    parseFrames(frames.join("")).map(({ cpu }) => [cpu.usage, cpu.sampleWindowMs]),
    [
      [0, 0],
      [25, 1000],
      [0, 0],
      [50, 1000],
    ],
  );
});

test("the default interface is that of the IPv4 route with the lowest metric, else of the IPv6 one", () => {
  const ipv4 = (name: string, flags: string, metric: number) =>
    `${name}\t00000000\t01\t${flags}\t0\t0\t${metric}\t00000000`;
  const ipv6 = (name: string, flags: string) => `${"0".repeat(32)} 00 0 00 0 00000400 1 0 ${flags} ${name}`;
  const route4 = [ipv4("wlan0", "0003", 600), ipv4("down0", "0002", 0), ipv4("eth1", "0003", 100)].join("\n");
  const route6 = [ipv6("lo", "00200200"), ipv6("he0", "00000003")].join("\n");
  const figures = parseFrames(frameText(0, { route4, route6 }) + frameText(1, { route6 }) + frameText(2));
  assert.deepEqual(
    figures.map(({ network }) => network.defaultInterface),
    ["eth1", "he0", undefined],
  );
});

test("disks counted in blocks become bytes, and a mount point keeps its blanks", () => {
  const disks =
    "Filesystem 1024-blocks Used Available Capacity Mounted on\nproc 0 0 0 - /proc\n/dev/b 8 2 5 29% /my 5% disk";
  assert.deepEqual(parseFrames(frameText(0, { disks }))[0]?.disk?.partitions, [
    {
      device: "/dev/b",
      filesystem: "/dev/b",
      mountPoint: "/my 5% disk",
      total: 8192,
      used: 2048,
      free: 5120,
      usagePercent: 29,
    },
  ]);
});

test("a container that reports the memory of its host still has a share of its own in use", () => {
  const memory = (text: string) => parseFrames(frameText(0).replace(/MemTotal[^-]+/, `${text}\n`))[0]?.memory;
  const host = "MemAvailable: 900 kB\nBuffers: 50 kB\nCached: 400 kB\nSwapTotal: 0 kB\nSwapFree: 700 kB";
  assert.partialDeepStrictEqual(memory(`MemTotal: 100 kB\nMemFree: 30 kB\n${host}`), { usagePercent: 70, swapUsed: 0 });
});
