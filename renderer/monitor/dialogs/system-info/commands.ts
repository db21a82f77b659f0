import { MAX_DISK_LINES, PORTABLE_DISK_SCRIPT } from "../../../../bridge/remote-disks.ts";
import { shellQuote } from "../../../../bridge/shell-quote.ts";
import { setTimeLimit } from "../../../../bridge/time-limit.ts";

/** A container host may have thousands. */
export const MAX_INTERFACES = 8;

/** Runs the command under a time limit, where the server has the tool for it. */
const withRemoteTimeout = (command: string, seconds: number): string =>
  `${setTimeLimit("limit", seconds)}; $limit sh -c ${shellQuote(command)}`;

/** The kernel describes only x86 processors in /proc/cpuinfo; for others the facts lie elsewhere. */
export const STATIC_COMMAND = withRemoteTimeout(
  `exec 2>/dev/null
export LC_ALL=C
cpu=/sys/devices/system/cpu/cpu0
first() { sed -n "s/^$1[[:space:]]*: *//p" /proc/cpuinfo | head -n 1; }
hostname || echo -; echo '==A=='
grep PRETTY_NAME /etc/os-release | sed 's/PRETTY_NAME=//g' | sed 's/"//g' || echo -; echo '==B=='
uname -r || echo -; echo '==C=='
uname -m || echo -; echo '==D=='
model=$(first 'model name')
[ -n "$model" ] || model=$(lscpu | sed -n 's/^Model name: *//p' | head -n 1)
case $model in '' | -) model=$(tr -d '\\000' </proc/device-tree/model) ;; esac
echo "$model"; echo '==E=='
getconf _NPROCESSORS_ONLN || nproc || echo 0; echo '==F=='
megahertz=$(first 'cpu MHz')
for file in $cpu/cpufreq/scaling_cur_freq $cpu/cpufreq/cpuinfo_max_freq; do
  [ -n "$megahertz" ] || megahertz=$(awk '{ print $1 / 1000 }' "$file")
done
echo "$megahertz"; echo '==G=='
cache=$(first 'cache size')
[ -n "$cache" ] || cache=$(cat $cpu/cache/index*/size | tail -n 1 | sed 's/K$/ KB/')
echo "$cache"; echo '==H=='
grep MemTotal /proc/meminfo | awk '{print $2}' || echo 0; echo '==I=='
awk '{print $1}' /proc/uptime || echo 0`,
  5,
);

export const LIVE_COMMAND = withRemoteTimeout(
  `echo '===LOAD==='
cat /proc/loadavg
echo '===MEM==='
cat /proc/meminfo
echo '===NET==='
sed -n 3,${2 + MAX_INTERFACES}p /proc/net/dev 2>/dev/null`,
  5,
);

const firstDisks = (script: string): string => withRemoteTimeout(`${script} | head -n ${MAX_DISK_LINES}`, 3);
export const DISK_COMMAND = firstDisks("LC_ALL=C df -PB1 -x tmpfs -x devtmpfs -x squashfs 2>/dev/null");
export const PORTABLE_DISK_COMMAND = firstDisks(PORTABLE_DISK_SCRIPT);

export const MEMORY_TOP_COMMAND = withRemoteTimeout(
  "ps aux --sort=-%mem 2>/dev/null | head -6 | tail -5 | awk '{print $2,$6,$11}' || echo ''",
  3,
);
/** BusyBox's ps prints a line feed in a name as it is; the kernel escapes it in these files. */
export const PORTABLE_MEMORY_TOP_COMMAND = withRemoteTimeout(
  `grep -sHE '^(Name|VmRSS):' /proc/[0-9]*/status | awk '
    { value = substr($0, index($0, "/status:") + 8); pid = substr($0, 7) + 0 }
    value ~ /^Name:/ { name = substr(value, 7) }
    value ~ /^VmRSS:/ { print pid, substr(value, 7) + 0, name }' | sort -k2nr | head -n 5`,
  3,
);

export const CPU_COUNTERS_COMMAND = "grep -E '^cpu' /proc/stat";
