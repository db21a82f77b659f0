import { posixShellCommand, shellQuote } from "../../../bridge/shell-quote.ts";

/** What the probe prints, on a line of its own, in place of starting the loop. */
export const NO_PROC_MARKER = "---ZV_NO_PROC---";
export const NO_BASH_MARKER = "---ZV_NO_BASH---";

/**
 * Prints one frame a second. The counters are read together at the start of a cycle, without starting a process; the
 * slow tools run after them and only on some cycles. A frame is valid when it follows the last after about a second.
 * That second passes while the tools run: added to it, they would cost a busy server every fifth frame's rates.
 *
 * A df that ran into the timeout (124, or 143 from BusyBox) is not tried in another form: the next would hang on the
 * same mount, and three waits are longer than the watchdog's patience.
 */
const FRAME_LOOP = `stty -echo 2>/dev/null
exec 2>/dev/null
export LC_ALL=C
limit=
command -v timeout >/dev/null && limit="timeout 3"
seq=0 prevUp=0 validSeen=0
while true; do
  read -r up _ </proc/uptime
  net=$(</proc/net/dev)
  stat=$(</proc/stat)
  mem=$(</proc/meminfo)
  load=$(</proc/loadavg)
  sleep 1 &
  [[ $up =~ ^([0-9]+)[.]?([0-9]*) ]]
  fraction=\${BASH_REMATCH[2]}000
  upms=$((BASH_REMATCH[1] * 1000 + 10#\${fraction:0:3}))
  dt=$((prevUp > 0 ? upms - prevUp : 0))
  valid=$((dt >= 500 && dt <= 1500))
  warm=$((valid && validSeen < 2))
  validSeen=$((validSeen + valid))
  disk= speeds= conn= route4= route6=
  if ((seq < 2 || seq % 10 == 0)); then
    for options in "-B1 -x nfs -x nfs4 -x cifs -x smbfs -x fuse.sshfs" -B1 -kP; do
      disk=$($limit df $options)
      case $? in
        0) break ;;
        124 | 143) disk=; break ;;
      esac
    done
  fi
  if ((seq < 2 || seq % 60 == 0)); then
    for file in /sys/class/net/*/speed; do
      [ -r "$file" ] || continue
      speed=
      read -r speed <"$file"
      name=\${file%/speed}
      speeds="$speeds\${name##*/} \${speed:-0} "
    done
  fi
  if ((seq < 2 || seq % 5 == 0)) && command -v ss >/dev/null; then
    conn="tcp=$($limit ss -tan | tail -n +2 | cut -d " " -f1 | sort | uniq -c) udp=$($limit ss -uan | tail -n +2 | wc -l)"
  fi
  [ -r /proc/net/route ] && route4=$(</proc/net/route)
  [ -r /proc/net/ipv6_route ] && route6=$(</proc/net/ipv6_route)
  printf "%s\\n" "MON2 $seq $upms $dt $warm $valid" ---S1--- "$stat" ---S1--- "$mem" \\
    ---S1--- "$net" ---ROUTE4--- "$route4" ---ROUTE6--- "$route6" ---S1--- "$load" \\
    ---S1--- "$disk" ---SPEED--- "$speeds" ---CONN--- "$conn" ---S1--- "---MON_END--- $seq---" || exit 0
  prevUp=$upms
  seq=$((seq + 1))
  wait
done`;

/** The markers are put together on the server, so that a shell which echoes its command reports no problem. */
const PROBE = String.raw`if [ ! -r /proc/uptime ]; then
  printf "\n---ZV_NO_%s---\n" PROC
elif ! command -v bash >/dev/null 2>&1; then
  printf "\n---ZV_NO_%s---\n" BASH
else
  exec bash -c ${shellQuote(FRAME_LOOP)}
fi`;

export const FRAME_MONITOR_COMMAND = posixShellCommand(PROBE);
