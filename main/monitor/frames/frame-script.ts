import { PORTABLE_DISK_SCRIPT } from "../../../bridge/remote-disks.ts";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { loopCommand } from "../loop-command.ts";

/** Printed on a line of its own, instead of frames, when the server has no readable /proc/uptime. */
export const NO_PROC_MARKER = "---ZV_NO_PROC---";

/**
 * Prints one frame per second. Each cycle first reads all counters together, and then runs the slow tools, which only
 * some cycles need. The time that these take is subtracted from the pause. A frame is valid, which means that it gives
 * rates, unless it follows the previous one too soon: then the counters have hardly moved.
 *
 * The speed of a virtual interface is a made-up number, such as 10 Mbps for a VPN, so only those of devices are printed.
 *
 * If df times out (exit status 124, or 143 with BusyBox), it is not tried again with other options: that would hang on
 * the same mount, and three timeouts take longer than the watchdog allows.
 */
const FRAME_LOOP = `if [ ! -r /proc/uptime ]; then
  # The marker is assembled by printf. Otherwise a shell that echoes its command would print the marker too.
  printf "\\n---ZV_NO_%s---\\n" PROC
  exit
fi
seq=0 previous=0 validSeen=0
readUptime() {
  read -r now _ </proc/uptime
  # The digit 1 before the hundredths keeps a value such as 08 from being read as an octal number.
  now=$((\${now%.*} * 1000 + 1\${now#*.}0 - 1000))
}
while true; do
  readUptime
  upms=$now
  contentOf /proc/net/dev; net=$content
  contentOf /proc/stat; stat=$content
  contentOf /proc/meminfo; mem=$content
  read -r load </proc/loadavg
  dt=$((previous > 0 ? upms - previous : 0))
  valid=$((dt >= 500))
  warm=$((valid && validSeen < 2))
  validSeen=$((validSeen + valid))
  disk= speeds= conn= route4= route6=
  if [ $((seq < 2 || seq % 10 == 0)) = 1 ]; then
    disk=$(exec $limitedTo3s df -PB1 -x nfs -x nfs4 -x cifs -x smbfs -x fuse.sshfs)
    case $? in
      0) ;;
      124 | 143) disk= ;;
      *) disk=$(exec $limitedTo3s sh -c ${shellQuote(PORTABLE_DISK_SCRIPT)}) ;;
    esac
  fi
  if [ $((seq < 2 || seq % 60 == 0)) = 1 ]; then
    for file in /sys/class/net/*/speed; do
      [ -r "$file" ] && [ -e "\${file%speed}device" ] || continue
      speed=
      read -r speed <"$file"
      name=\${file%/speed}
      speeds="$speeds\${name##*/} \${speed:-0} "
    done
  fi
  [ $((seq < 2 || seq % 5 == 0)) = 1 ] && contentOf /proc/net/sockstat && conn=$content
  [ -r /proc/net/route ] && contentOf /proc/net/route && route4=$content
  [ -r /proc/net/ipv6_route ] && contentOf /proc/net/ipv6_route && route6=$content
  printText "MON2 $seq $upms $dt $warm $valid
---S1---
$stat
---S1---
$mem
---S1---
$net
---ROUTE4---
$route4
---ROUTE6---
$route6
---S1---
$load
---S1---
$disk
---SPEED---
$speeds
---CONN---
$conn
---S1---
---MON_END--- $seq---" || exit 0
  previous=$upms
  seq=$((seq + 1))
  readUptime
  left=$((upms + 1000 - now))
  part=$((1000 + left % 1000)) # Without its first digit, these are the milliseconds with leading zeros.
  [ $left -gt 0 ] && pause "$((left / 1000)).\${part#1}"
done`;

export const FRAME_MONITOR_COMMAND = loopCommand(FRAME_LOOP);
