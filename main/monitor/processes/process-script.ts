import { posixShellCommand } from "../../../bridge/shell-quote.ts";

export const PROC_TOP_LIMIT = 200;

/*
 * The awk programs stand in single quotes and so hold none. They also run under mawk and BusyBox: no `length` of an
 * array, and large numbers are printed as text or with %.0f. Each lasts one cycle, so nothing waits in a pipe buffer.
 */

/**
 * Reads the names of stat files and prints the CPU total and a line for each process. A process may call itself
 * anything, so its name ends at the last ")", line feeds in it become blanks, and the pid comes from the file's name.
 */
const SNAPSHOT_AWK = String.raw`
BEGIN { print "---PROC_SNAPSHOT---" }
$0 == "/proc/stat" {
  if ((getline text < "/proc/stat") > 0 && split(text, field, " ") >= 5) {
    for (i = 2; i <= 9; i++) total += field[i]
    printf "T %.0f %d\n", total, cpus
  }
  next
}
{
  file = $0
  text = ""
  while ((getline line < file) > 0) text = text " " line
  close(file)
  if (!match(text, /[)][^)]*$/)) next
  start = index(text, "(") + 1
  name = substr(text, start, RSTART - start)
  if (split(substr(text, RSTART + 1), field, " ") < 22) next
  split(file, path, "/")
  printf "%s %.0f %.0f %s %s %s %s\n", path[3], field[12] + field[13], int(field[22] * page / 1024), field[21], field[1], field[2], name
}
END { print "---PROC_SNAPSHOT_END---" }`;

/** Reads the previous snapshot and the current one, and prints the busiest processes; the largest at first. */
const SELECTION_AWK = String.raw`
BEGIN {
  OFS = "\037"
  while ((getline line < "/etc/passwd") > 0) {
    split(line, field, ":")
    if (field[1] != "" && !(field[3] in userOf)) userOf[field[3]] = field[1]
  }
}
$0 == "---PROC_CUR---" { isCurrent = 1; next }
/^---/ || NF == 0 { next }
$1 == "T" { if (isCurrent) { total = $2; cpus = $3 } else totalBefore = $2; next }
!isCurrent { ticksBefore[$1] = $2; next }
{
  count++
  cpu = 0
  score = $3 + 0
  if (totalBefore > 0 && total > totalBefore) {
    if (!($1 in ticksBefore) || $2 < ticksBefore[$1]) next
    score = cpu = ($2 - ticksBefore[$1]) / (total - totalBefore) * cpus * 100
  }
  if (kept < ${PROC_TOP_LIMIT}) kept++
  else if (score <= scores[kept]) next
  for (i = kept; i > 1 && scores[i - 1] < score; i--) { scores[i] = scores[i - 1]; pids[i] = pids[i - 1] }
  scores[i] = score
  pids[i] = $1
  name = $7
  for (i = 8; i <= NF; i++) name = name " " $i
  rows[$1] = cpu OFS 0 OFS $3 OFS $4 OFS $5 OFS $6 OFS name
}
END {
  for (i = 1; i <= kept; i++) { folders = folders " /proc/" pids[i]; links = links " /proc/" pids[i] "/exe" }
  if (kept > 0) {
    command = "stat -c %n:%u" folders
    while ((command | getline line) > 0) {
      split(substr(line, 7), field, ":")
      users[field[1]] = (field[2] in userOf) ? userOf[field[2]] : field[2]
    }
    close(command)
    command = "ls -l" links
    while ((command | getline line) > 0) {
      if (!match(line, "/proc/[0-9]+/exe -> ")) continue
      pid = substr(line, RSTART + 6, RLENGTH - 14)
      target = substr(line, RSTART + RLENGTH)
      sub(/ [(]deleted[)]$/, "", target)
      gsub(OFS, " ", target)
      if (target != "" && !(pid in paths)) paths[pid] = target
    }
    close(command)
  }
  print "---PROC_BEGIN---"
  print "---PROC_TOTAL--- " (count + 0)
  for (i = 1; i <= kept; i++) {
    pid = pids[i]
    print pid, ((pid in users) ? users[pid] : "-"), ((pid in paths) ? paths[pid] : "-"), rows[pid]
  }
  print "---PROC_END---"
}`;

/**
 * Closing a channel does not end its command, so the loop ends itself: when printing fails, when its parent changes
 * (read from the kernel, since $PPID keeps its first value), or when the next collector of the connection kills it.
 * That one knows it among its siblings, the terminal's shell for one, by the mark in this very text. It prints
 * before it kills: one that was replaced while it started ends there, and spares its successor.
 *
 * The GPUs are read here because the tool is too slow for the frame loop.
 */
const PROCESS_LOOP = String.raw`exec 2>/dev/null
export LC_ALL=C
page=$(getconf PAGESIZE || awk '/^MMUPageSize/ { print $2 * 1024; exit }' /proc/self/smaps)
case $page in "" | *[!0-9]*) page=4096 ;; esac
cpus=$(grep -c "^cpu[0-9][0-9]* " /proc/stat) || cpus=$(getconf _NPROCESSORS_ONLN || nproc)
case $cpus in "" | *[!0-9]*) cpus=1 ;; esac
gpuTool= gpuLimit= gpuCycle=0 previous=
command -v nvidia-smi >/dev/null && gpuTool=nvidia-smi
command -v timeout >/dev/null && gpuLimit="timeout 2"
if command -v pgrep >/dev/null; then
  siblings=$(pgrep -P "$PPID")
  printf "\n" || exit 0
  for sibling in $siblings; do
    [ "$sibling" = "$$" ] && continue
    case $(tr "\000" " " <"/proc/$sibling/cmdline") in *zv-proc-collector-v1*) kill -9 "$sibling" ;; esac
  done
fi
readParent() {
  parent=
  while read -r key value; do
    [ "$key" = PPid: ] && parent=$value && break
  done <"/proc/$$/status"
}
readParent
firstParent=$parent
while true; do
  readParent
  [ -n "$parent" ] && [ "$parent" = "$firstParent" ] || exit 0
  current=$(printf "%s\n" /proc/stat /proc/[0-9]*/stat | awk -v page="$page" -v cpus="$cpus" '${SNAPSHOT_AWK}')
  block=$(printf "%s\n" "$previous" ---PROC_CUR--- "$current" | awk '${SELECTION_AWK}')
  printf "%s\n" "$block" || exit 0
  previous=$current
  gpuCycle=$((gpuCycle + 1))
  if [ -n "$gpuTool" ] && [ $((gpuCycle % 5)) = 1 ]; then
    gpus=$($gpuLimit $gpuTool --query-gpu=index,uuid,name,utilization.gpu,memory.used,memory.total,temperature.gpu,power.draw,power.limit --format=csv,noheader,nounits)
    [ -z "$gpus" ] || printf "%s\n" ---GPU--- "$gpus" ---GPU_END---
  fi
  sleep 2
done`;

export const PROCESS_MONITOR_COMMAND = `${posixShellCommand(PROCESS_LOOP)}\n`;
