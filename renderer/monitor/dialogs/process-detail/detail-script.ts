import { linesOf } from "../remote-script.ts";

/**
 * Prints one "KEY=value" a line. Name, command line and path are chosen by whoever starts the process: their line feeds
 * become blanks, and they are printed with `printf`, since the `echo` of dash makes a line feed of "\n". A command line
 * can have megabytes; only its beginning is shown.
 */
export function buildProcessDetailScript(pid: number): string {
  return `exec 2>/dev/null
export LC_ALL=C
PID=${pid}
PD=/proc/$PID
one_line() { tr '\\000\\n' '  '; }
field() { awk -v key="$1" '$1 == key { print $2; exit }' "$2"; }
[ -d "$PD" ] || { echo 'ERROR=进程不存在'; exit; }
stat=$(one_line < "$PD/stat")
[ -n "$stat" ] || exit
name=\${stat#*\\(}
name=\${name%\\)*}
set -- \${stat##*\\)}
state=$1 ppid=$2
shift 11
ticks=$(($1 + $2)) started=$9
total=$(awk '$1 == "cpu" { for (i = 2; i <= 9; i++) sum += $i; printf "%.0f", sum; exit }' /proc/stat)
uid=$(field Uid: "$PD/status")
user=$(getent passwd "$uid" | cut -d: -f1)
[ -n "$user" ] || { user="#$uid"; echo USER_FALLBACK=1; }
rss=$(field VmRSS: "$PD/status")
share=$(awk -v rss="$rss" '$1 == "MemTotal:" && $2 > 0 { printf "%.1f", rss / $2 * 100 }' /proc/meminfo)
boot=$(field btime /proc/stat)
hertz=$(getconf CLK_TCK || echo 100)
start=$(date -d "@$((boot + started / hertz))" '+%Y-%m-%d %H:%M:%S') || { start=-; echo START_FALLBACK=1; }
cmdline=$(head -c 20000 "$PD/cmdline" | one_line)
[ -n "$cmdline" ] || cmdline="[$name]"
printf '%s\\n' "PID=$PID" "PPID=$ppid" "USER=$user" "START_TICKS=$started" "PROC_TICKS=$ticks" "CPU_TOTAL=$total" \\
  "CPU_CORES=$(getconf _NPROCESSORS_ONLN || nproc || echo 1)" "MEM_PCT=\${share:-0}" \\
  "VSZ=$(field VmSize: "$PD/status")" "RSS=$rss" "STATE=$state" "START=$start" \\
  "NAME=$name" "CMDLINE=$cmdline" "EXE=$(readlink "$PD/exe" | one_line)"`;
}

/** The first line of a key counts. */
export function parseProcessDetailOutput(output: string): Map<string, string> {
  const values = new Map<string, string>();
  for (const line of linesOf(output)) {
    const at = line.indexOf("=");
    const key = line.slice(0, at).trim();
    if (at > 0 && !values.has(key)) values.set(key, line.slice(at + 1).trim());
  }
  return values;
}
