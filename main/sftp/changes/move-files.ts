import path from "node:path/posix";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { outputOf, quotePath } from "../remote-command.ts";
import { stagingName } from "../staging.ts";
import { otherDisk } from "./move.ts";
import { runWhereSame, SHELL_PATIENCE_MS } from "./same-tree.ts";
import { isUsed, noteUse, untilNotDeleted } from "./uses.ts";

const OTHER_DISK_EXIT_CODE = 21;

/*
 * Moves the files $4 and so on from the folder $3 to the folder $2, if both are on one disk. Prints what has been moved.
 *
 * To another disk, `mv` would copy. One disk can be mounted in several places, and a link can be made only where a file
 * can be renamed to. So one is tried first, under the staging name $1.
 */
const SCRIPT = `
trial="$1" folder="$2"
cd "$3" && [ ! . -ef "$folder" ] || exit
shift 3
disk() { stat -c %d "$1" 2>/dev/null; }
[ "$(disk .)" = "$(disk "$folder/")" ] || exit ${OTHER_DISK_EXIT_CODE}
trap '' HUP PIPE TERM
: >"$trial" && ln "$trial" "$folder/" && can_rename=1
rm -f "$trial" "$folder/$trial"
[ -n "$can_rename" ] || exit
find "$@" -prune ! -type d -exec sh -c 'exec mv -n "$@" "$0"' "$folder/" {} +
exists() { [ -e "$1" ] || [ -L "$1" ]; }
for file; do exists "$file" || ! exists "$folder/$file" || printf '%s\\0' "$file"; done
`;

/**
 * Moves files from one folder to another by one command, which has to have room for their names. Returns the names of
 * those that have been moved. All else, such as folders and files whose names are taken, is as it was. Fails with
 * `otherDisk` if no file can be renamed to there.
 */
export async function moveFiles(
  sessionId: string,
  from: string,
  to: string,
  names: readonly string[],
): Promise<Set<string>> {
  await untilNotDeleted(sessionId, to);
  const unused = names.filter((it) => !isUsed(sessionId, path.join(from, it)));
  const args = [stagingName("trial"), ...[to, from].map(quotePath), ...unused.map((it) => shellQuote(`./${it}`))];
  const moving = runWhereSame(sessionId, to, SCRIPT, args, { patienceMs: SHELL_PATIENCE_MS });
  for (const folder of [from, to]) noteUse(sessionId, folder, false, moving);
  const result = await moving;
  if (result.code === OTHER_DISK_EXIT_CODE) throw otherDisk;
  const moved = outputOf(result).split("\0");
  return new Set(moved.slice(0, -1).map((it) => path.normalize(it)));
}
