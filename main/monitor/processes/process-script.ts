import { setTimeLimit } from "../../../bridge/time-limit.ts";
import { loopCommand } from "../loop-command.ts";

export const PROC_TOP_LIMIT = 200;

/**
 * Reads samples that each end with a line ".", and prints the busiest processes after each one. After the first sample,
 * which has no earlier one to compare with, it prints those that use the most memory, with "-" for their CPU usage. A
 * sample holds the total CPU ticks and the pids. The stat file of each process is read here, by itself, because a
 * process name may contain anything, even line feeds. The name ends at the last ")".
 *
 * The program is passed in single quotes, so it must not contain any. It must also run under mawk and BusyBox: they
 * lack `length` of an array, and need %.0f to print large numbers. Each block is printed with one call, because mawk
 * does not buffer its output here.
 */
export const SELECTION_AWK = String.raw`
# Most processes are asleep and their stat file stays the same, so it is parsed only after a change.
function takeProcess(   file, line, text, isKnown, ticks, score, i) {
  file = pid "/stat"
  if ((getline text < file) <= 0) { close(file); return } # The process has ended.
  # Reading an array element creates it, and only those of processes in seenIn are deleted later.
  isKnown = pid in seenIn
  ticks = isKnown ? ticksOf[pid] : 0
  if (!isKnown || text != textOf[pid]) while ((getline line < file) > 0) text = text " " line
  close(file)
  if ((!isKnown || text != textOf[pid]) && !readProcess(text)) return
  count++
  seenIn[pid] = cycle
  if (ticksOf[pid] < ticks) isKnown = 0
  if (ranksByCpu && !isKnown) return
  # If not all can be listed, the larger of equally busy processes come first, such as of the many idle ones. Their size
  # is too small to show. Otherwise it is left out, because sorting by it would cost small machines more than the rest.
  score = !ranksByCpu || isCrowded ? pagesOf[pid] / 1e15 : 0
  if (ranksByCpu) score += (ticksOf[pid] - ticks) / (total - totalBefore) * cpus * 100
  if (kept < ${PROC_TOP_LIMIT}) kept++
  else if (score <= scores[kept]) return
  for (i = kept; i > 1 && scores[i - 1] < score; i--) { scores[i] = scores[i - 1]; pids[i] = pids[i - 1] }
  scores[i] = score
  pids[i] = pid
}

function readProcess(text,   start, name, field, identity) {
  if (!match(text, /[)][^)]*$/)) return 0
  start = index(text, "(") + 1
  name = substr(text, start, RSTART - start)
  if (split(substr(text, RSTART + 1), field, " ") < 22) return 0
  textOf[pid] = text
  ticksOf[pid] = field[12] + field[13]
  pagesOf[pid] = field[22] + 0
  hasRun[pid] = 1
  # Start time (first, for startTicks), code address and name show whether the pid now belongs to another program.
  identity = field[20] " " field[24] " " name
  if (identity != identityOf[pid]) { delete users[pid]; delete paths[pid] }
  identityOf[pid] = identity
  factsOf[pid] = field[21] OFS field[1] OFS field[2] OFS name
  return 1
}

# Returns KiB. On a machine with many CPUs, the size in the stat file can be wrong by megabytes, so statm is preferred.
function residentSize(   file, line, field) {
  file = pid "/statm"
  getline line < file
  close(file)
  return sprintf("%.0f", (split(line, field, " ") > 1 ? field[2] : pagesOf[pid]) * page / 1024)
}

# Printed by itself, an old mawk would round a number this large.
function startTicks() { return sprintf("%.0f", identityOf[pid]) }

# A running process may change its user, so the owner is read again every few cycles if the process has been active.
function readOwner(   file, line, field) {
  hasRun[pid] = 0
  users[pid] = "-"
  file = pid "/status"
  while ((getline line < file) > 0) if (line ~ /^Uid:/) {
    split(line, field, " ")
    users[pid] = field[3] in userOf ? userOf[field[3]] : field[3]
    break
  }
  close(file)
}

# Decodes a path that ls has printed with escapes. Control characters stay escaped.
function readable(path,   result, at, code, digits) {
  while ((at = index(path, "\\")) > 0) {
    result = result substr(path, 1, at - 1)
    digits = substr(path, at + 1, 3)
    code = digits ~ /^[0-7][0-7][0-7]$/ ? substr(digits, 1, 1) * 64 + substr(digits, 2, 1) * 8 + substr(digits, 3, 1) : 0
    if (code > 127) result = result sprintf("%c", code)
    else if (digits ~ /^[ \\]/) result = result substr(digits, 1, 1)
    else result = result "\\" substr(digits, 1, code ? 3 : 1)
    path = substr(path, at + (code ? 4 : 2))
  }
  return result path
}

# Starting ls costs more than the rest of the cycle, so after the first two cycles it runs at most in every fifth one.
function readPaths(   i, files, command, line) {
  if (cycle > 2 && cycle < pathsReadIn + 5) return
  for (i = 1; i <= kept; i++) {
    pid = pids[i]
    if (pid in paths) continue
    paths[pid] = "-"
    files = files " /proc/" pid "/exe"
  }
  if (files == "") return
  pathsReadIn = cycle
  command = "exec ls -lnd" escapes files
  while ((command | getline line) > 0) {
    line = substr(line, index(line, " /proc/") + 7)
    pid = line + 0
    if (index(line, pid "/exe -> ") != 1) continue
    line = substr(line, length(pid "/exe -> ") + 1)
    if (escapes != "") line = readable(line)
    sub(/ [(]deleted[)]$/, "", line)
    if (line != "") paths[pid] = line
  }
  close(command)
}

function printBlock(   i, block) {
  block = "---PROC_BEGIN---\n---PROC_TOTAL--- " (count + 0)
  for (i = 1; i <= kept; i++) {
    pid = pids[i]
    if (!(pid in users) || cycle % 5 == 1 && hasRun[pid]) readOwner()
    block = block "\n" pid OFS users[pid] OFS (pid in paths ? paths[pid] : "-") OFS (ranksByCpu ? scores[i] : "-") OFS startTicks() OFS residentSize() OFS factsOf[pid]
  }
  print block "\n---PROC_END---"
}

# nvidia-smi is too slow for the loop that prints the frames.
function printGpus(   line, block) {
  while ((gpuCommand | getline line) > 0) block = block line "\n"
  close(gpuCommand)
  if (block != "") print "---GPU---\n" block "---GPU_END---"
}

BEGIN {
  OFS = "\037"
  while ((getline line < "/etc/passwd") > 0) {
    split(line, field, ":")
    if (field[1] != "" && !(field[3] in userOf)) userOf[field[3]] = field[1]
  }
  cycle = 1
}
/^cpu / {
  totalBefore = total
  total = 0
  for (i = 2; i <= 9; i++) total += $i
  ranksByCpu = totalBefore > 0 && total > totalBefore
  next
}
/^[0-9]/ {
  pid = $0
  takeProcess()
}
/^[.]$/ {
  readPaths()
  printBlock()
  if (gpuCommand != "" && cycle % 5 == 1) printGpus()
  fflush()
  for (pid in seenIn) if (seenIn[pid] != cycle) {
    delete seenIn[pid]; delete textOf[pid]; delete ticksOf[pid]; delete pagesOf[pid]; delete factsOf[pid]
    delete hasRun[pid]; delete identityOf[pid]; delete users[pid]; delete paths[pid]
  }
  isCrowded = count > ${PROC_TOP_LIMIT}
  count = kept = 0
  cycle++
}`;

/**
 * Closing an SSH channel does not end its command, so the loop must end itself. It ends when printing fails, when its
 * parent process changes (read from /proc, since $PPID keeps its first value), or when the next collector on the same
 * connection kills it.
 *
 * That collector recognizes the old one among the connection's processes, such as the terminal's shell, by the marker
 * "zv-proc-collector" in this script. It prints a line before it kills anything: if it was itself replaced while it
 * started, printing fails, and it ends without killing its successor. In a container that the connection enters from
 * outside, the parent is 0 for everybody's processes, so none is killed.
 */
const PROCESS_LOOP = `cd /proc || exit
page=$(getconf PAGESIZE || awk '/^MMUPageSize/ { print $2 * 1024; exit }' /proc/self/smaps)
case $page in "" | *[!0-9]*) page=4096 ;; esac
cpus=$(grep -c "^cpu[0-9][0-9]* " /proc/stat) || cpus=$(getconf _NPROCESSORS_ONLN || nproc)
case $cpus in "" | *[!0-9]*) cpus=1 ;; esac
if [ "$PPID" != 0 ] && command -v pgrep >/dev/null; then
  siblings=$(pgrep -P "$PPID")
  printf "\\n" || exit 0
  for sibling in $siblings; do
    [ "$sibling" = "$$" ] && continue
    case $(tr "\\000" " " <"/proc/$sibling/cmdline") in *zv-proc-collector-v1*) kill -9 "$sibling" ;; esac
  done
fi
readParent() { parent=; read -r _ _ _ parent _ <"/proc/$$/stat"; }
readParent
firstParent=$parent
# GNU ls can escape control characters. Other versions do not have this option, and print question marks instead.
escapes=
ls -b / >/dev/null && escapes=b
gpuCommand=
if command -v nvidia-smi >/dev/null; then
  ${setTimeLimit("limitedTo2s", 2)}
  gpuCommand="$limitedTo2s nvidia-smi --query-gpu=index,uuid,name,utilization.gpu,memory.used,memory.total,temperature.gpu,power.draw,power.limit --format=csv,noheader,nounits"
fi
# Without this option, mawk waits for 4096 bytes before it processes its input.
interactive=
case $(awk -W version 2>&1 </dev/null) in mawk*) interactive="-W interactive" ;; esac
IFS="$lineFeed " # Makes "$*" separate the pids with line feeds.
while true; do
  readParent
  [ -n "$parent" ] && [ "$parent" = "$firstParent" ] || exit 0
  read -r ticks </proc/stat
  set -- [0-9]*
  printText "$ticks$lineFeed$*$lineFeed." || exit 0
  pause 2
done | awk $interactive -v page="$page" -v cpus="$cpus" -v escapes="$escapes" -v gpuCommand="$gpuCommand" '${SELECTION_AWK}'`;

export const PROCESS_MONITOR_COMMAND = loopCommand(PROCESS_LOOP);
