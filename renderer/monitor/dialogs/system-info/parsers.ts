import { decimalOf, fieldsOf, integerOf, linesOf } from "../remote-script.ts";
import { MAX_INTERFACES } from "./commands.ts";

const KIB = 1024;
const TOP_PROCESS_COUNT = 5;

export type SystemStaticInfo = ReturnType<typeof parseStaticInfo>;

export type SystemLiveInfo = ReturnType<typeof parseLiveNumbers>;

export type MemoryTop = ReturnType<typeof parseMemoryTop>;

export function parseStaticInfo(output: string) {
  const textOf = splitAtMarkers(output);
  const section = (label: string) => textOf(label).split("\n", 1)[0] ?? "";
  return {
    hostname: section("") || "-",
    os: section("A") || "-",
    kernel: section("B") || "-",
    arch: section("C") || "-",
    cpuModel: section("D") || "-",
    cpuCores: integerOf(section("E")),
    cpuFreq: formatFrequency(decimalOf(section("F"))),
    cpuCache: section("G") || "-",
    totalMemBytes: integerOf(section("H")) * KIB,
    uptimeSec: decimalOf(section("I")),
  };
}

function formatFrequency(megahertz: number): string {
  if (megahertz >= 1000) return `${(megahertz / 1000).toFixed(1)} GHz`;
  return megahertz > 0 ? `${megahertz.toFixed(0)} MHz` : "-";
}

export function parseLiveNumbers(output: string) {
  const section = splitAtMarkers(output);
  const [load1 = 0, load5 = 0, load15 = 0] = fieldsOf(section("LOAD")).map((field) => decimalOf(field));
  const bytes = (key: string) => integerOf(new RegExp(`^${key}:\\s+(\\d+)`, "m").exec(section("MEM"))?.[1]) * KIB;
  const [memFree, memBuf, memCache] = [bytes("MemFree"), bytes("Buffers"), bytes("Cached")];
  const [memTotal, memAvail] = [bytes("MemTotal"), bytes("MemAvailable")];
  // As `free` counts it. Old kernels do not report what is available, and some containers report that of their host.
  const unused = memAvail > 0 && memAvail <= memTotal ? memAvail : memFree + memBuf + memCache;
  return {
    load1,
    load5,
    load15,
    memUsed: memTotal - unused,
    memFree,
    memBuf,
    memCache,
    memAvail,
    swapTotal: bytes("SwapTotal"),
    swapUsed: bytes("SwapTotal") - bytes("SwapFree"),
    netIfaces: linesOf(section("NET"))
      .slice(0, MAX_INTERFACES)
      .flatMap((line) => {
        const [, name, counters = ""] = /^\s*(\S+):(.*)$/.exec(line) ?? [];
        const fields = fieldsOf(counters);
        return name ? { name, rx: integerOf(fields[0]), tx: integerOf(fields[8]) } : [];
      }),
  };
}

/** Looks up the text after a line such as "==A==" by its label; "" is the label of what stands before the first. */
function splitAtMarkers(output: string): (label: string) => string {
  const pieces = ["", ...output.split(/^={2,3}([A-Z]+)={2,3}$/m)];
  return (label) => pieces.find((_, place) => place % 2 === 1 && pieces[place - 1] === label)?.trim() ?? "";
}

/** Reads lines of pid, resident size and command. */
export function parseMemoryTop(output: string) {
  return linesOf(output)
    .map(fieldsOf)
    .map(([pid, size = "", ...words]) => {
      const command = words.join(" ") || "?";
      return { pid: integerOf(pid), name: command.split("/").at(-1) || command, memBytes: integerOf(size) * KIB };
    })
    .filter(({ pid }) => pid !== 0)
    .sort((one, other) => other.memBytes - one.memBytes)
    .slice(0, TOP_PROCESS_COUNT);
}
