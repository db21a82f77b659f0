import path from "node:path/posix";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { inCommands } from "../many-paths.ts";
import { outputOf, quotePath } from "../remote-command.ts";
import { runWhereSame, SHELL_PATIENCE_MS } from "./same-tree.ts";
import { isUsed, noteUse, untilNotDeleted } from "./uses.ts";

/*
 * Moves the files $3 and so on from the folder $2 to the folder $1, if both are on one disk. Each gets a second name,
 * which replaces nothing, and then loses the first one. Prints what has been moved.
 *
 * A link between two mounts of one folder would be the file itself.
 */
const SCRIPT = `
folder="$1"
cd "$2" && [ ! . -ef "$folder" ] || exit
shift 2
trap '' HUP PIPE TERM
find "$@" -prune -type f -exec sh -c 'exec ln "$@" "$0"' "$folder/" {} + 2>/dev/null
is_linked() { [ -f "$1" ] && [ ! -L "$1" ] && [ "$1" -ef "$folder/$1" ]; }
for file; do ! is_linked "$file" || printf '%s\\0' "$file"; done | xargs -0 -n 1000 rm -f
for file; do [ -e "$file" ] || [ -L "$file" ] || [ ! -f "$folder/$file" ] || printf '%s\\0' "$file"; done
`;

/**
 * Moves many files from one folder to another at once. Returns the names of those that have been moved. All else, such as
 * folders, files whose names are taken and what has to go to another disk, is as it was.
 */
export async function moveFiles(
  sessionId: string,
  from: string,
  to: string,
  names: readonly string[],
): Promise<Set<string>> {
  const moved = new Set<string>();
  await untilNotDeleted(sessionId, to);
  const unused = names.filter((it) => !isUsed(sessionId, path.join(from, it)));
  for (const group of inCommands(unused)) {
    const args = [quotePath(to), quotePath(from), ...group.map((it) => shellQuote(`./${it}`))];
    const moving = runWhereSame(sessionId, to, SCRIPT, args, { patienceMs: SHELL_PATIENCE_MS });
    for (const folder of [from, to]) noteUse(sessionId, folder, false, moving);
    for (const file of outputOf(await moving)
      .split("\0")
      .slice(0, -1))
      moved.add(path.normalize(file));
  }
  return moved;
}
