import { shellQuote } from "../../bridge/shell-quote.ts";

/**
 * What a loop needs most often. Bash waits and reads files by itself; any other shell starts a process for each.
 * `contentOf` puts a file's text into `content`, without its last line feed.
 */
const SHELL_TOOLS = `exec 2>/dev/null
export LC_ALL=C
lineFeed="
"
# Not every sleep takes a part of a second.
pause() { sleep "$1" || sleep 1; }
contentOf() { content=$(cat "$1"); }
if [ "\${BASH_VERSINFO:-0}" -ge 4 ]; then
  # Nobody writes into this pipe.
  eval "exec 9<> <(:)" && pause() { read -r -t "$1" -u 9; }
  contentOf() {
    IFS= read -r -d "" content <"$1" || content=\${content%"$lineFeed"}
  }
fi
limitedTo3s=
command -v timeout >/dev/null && limitedTo3s="timeout 3"`;

/** Has a server run a script with bash, or else with sh. */
export const loopCommand = (script: string): string =>
  `exec "$(command -v bash || command -v sh)" -c ${shellQuote(`${SHELL_TOOLS}\n${script}`)}`;
