import { shellQuote } from "../../../../bridge/shell-quote.ts";

/** Runs the command under a time limit, where the server has the tool for it. */
export function withRemoteTimeout(command: string, seconds: number): string {
  const run = `sh -c ${shellQuote(command)}`;
  return `if command -v timeout >/dev/null 2>&1; then timeout ${seconds} ${run}; else ${run}; fi`;
}

export const STATIC_COMMAND = withRemoteTimeout(
  `hostname 2>/dev/null || echo -; echo '==A=='
grep PRETTY_NAME /etc/os-release 2>/dev/null | sed 's/PRETTY_NAME=//g' | sed 's/"//g' || echo -; echo '==B=='
uname -r 2>/dev/null || echo -; echo '==C=='
uname -m 2>/dev/null || echo -; echo '==D=='
grep 'model name' /proc/cpuinfo 2>/dev/null | head -1 | sed 's/.*: //' || echo -; echo '==E=='
getconf _NPROCESSORS_ONLN 2>/dev/null || nproc 2>/dev/null || echo 0; echo '==F=='
grep 'cpu MHz' /proc/cpuinfo 2>/dev/null | head -1 | awk '{print $NF}' || echo 0; echo '==G=='
grep 'cache size' /proc/cpuinfo 2>/dev/null | head -1 | sed 's/.*: //' || echo -; echo '==H=='
grep MemTotal /proc/meminfo 2>/dev/null | awk '{print $2}' || echo 0; echo '==I=='
awk '{print $1}' /proc/uptime 2>/dev/null || echo 0`,
  5,
);

export const LIVE_COMMAND = withRemoteTimeout(
  `echo '===LOAD==='
cat /proc/loadavg
echo '===MEM==='
cat /proc/meminfo
echo '===NET==='
cat /proc/net/dev 2>/dev/null | tail -n +3`,
  5,
);

export const DISK_COMMAND = withRemoteTimeout("df -B1 -x tmpfs -x devtmpfs -x squashfs 2>/dev/null | tail -n +2", 3);
export const PORTABLE_DISK_COMMAND = withRemoteTimeout("df -kP 2>/dev/null", 3);

export const MEMORY_TOP_COMMAND = withRemoteTimeout(
  "ps aux --sort=-%mem 2>/dev/null | head -6 | tail -5 | awk '{print $2,$6,$11}' || echo ''",
  3,
);
/** The page sorts these rows: busybox prints large sizes as "120m", which `sort` would put below "900". */
export const PORTABLE_MEMORY_TOP_COMMAND = withRemoteTimeout("ps -eo pid,rss,comm 2>/dev/null", 3);

export const CPU_COUNTERS_COMMAND = "grep -E '^cpu' /proc/stat";
