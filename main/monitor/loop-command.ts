import { shellQuote } from "../../bridge/shell-quote.ts";
import { setTimeLimit } from "../../bridge/time-limit.ts";

/**
 * Shell settings and functions that the monitoring scripts share. Bash waits and reads files with builtins; any other
 * shell starts a process each time. `contentOf` reads a file into `content`, without the final line feed.
 */
const SHELL_TOOLS = `exec 2>/dev/null
export LC_ALL=C
lineFeed="
"
# Some versions of sleep accept only whole seconds.
pause() { sleep "$1" || sleep 1; }
contentOf() { content=$(cat "$1"); }
printText() { printf "%s\\n" "$1"; }
if [ "\${BASH_VERSINFO:-0}" -ge 4 ]; then
  # Nobody writes to this pipe, so reading from it with a timeout is a pause that starts no process.
  eval "exec 9<> <(:)" && pause() { read -r -t "$1" -u 9; }
  contentOf() {
    IFS= read -r -d "" content <"$1" || content=\${content%"$lineFeed"}
  }
  # Bash would write a longer text line by line, and each line would be sent in its own packet.
  printText() {
    local rest="$1$lineFeed"
    while [ -n "$rest" ]; do
      printf "%s" "\${rest:0:4096}" || return
      rest=\${rest:4096}
    done
  }
fi
${setTimeLimit("limitedTo3s", 3)}`;

/** The command that runs a script on the server with bash, or with sh if there is no bash. */
export const loopCommand = (script: string): string =>
  `exec "$(command -v bash || command -v sh)" -c ${shellQuote(`${SHELL_TOOLS}\n${script}`)}`;
