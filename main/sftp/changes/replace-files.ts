import type { FileVersion } from "../../../bridge/records/transfers.ts";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { isSessionUnavailableError } from "../../ssh/lost-session.ts";
import { inCommands } from "../many-paths.ts";
import { outputOf, quotePath } from "../remote-command.ts";
import { ATTRIBUTE_FUNCTIONS } from "./attributes.ts";
import { runWhereSame } from "./same-tree.ts";
import { STAT_FORMATS } from "./shell-functions.ts";

/*
 * Replaces files in the folder $2 by those of the same names in the staging folder $1. The further arguments are the size,
 * time and name of each file that the user has seen. Only one that is still the same is replaced, and only if the new one
 * has its owner, group and mode already. Prints the names.
 */
const SCRIPT = `${ATTRIBUTE_FUNCTIONS}${STAT_FORMATS}
export LC_ALL=C staged="$1" folder="$2"
shift 2
cd "$folder" && [ -z "$(find_attributes . '-maxdepth 1')" ] || exit 0
printf '%s\\0' "$@" | xargs -0 -n 2000 sh -c ${shellQuote(`
lines() { printf '%s\\n' "$@"; }
names() { sed 's/^[^.]* //'; }
look() { tr '\\n' '\\0' | xargs -0 stat $stat_as "$1" 2>/dev/null; }
same=$({ lines "$@" | names | look "$stat_rights"; cd "$staged" && lines "$@" | names | look "$stat_rights"; } | sort | uniq -d | names)
[ -n "$same" ] || exit 0
# Right before they are replaced.
same=$({ lines "$@"; lines "$same" | look "$stat_seconds"; } | sort | uniq -d | names)
[ -n "$same" ] && cd "$staged" || exit 0
lines "$same" | tr '\\n' '\\0' | xargs -0 sh -c 'exec mv -f "$@" "$folder/"' sh
lines "$same" | while IFS= read -r name; do [ -e "$name" ] || lines "$name"; done
`)} sh
`;

/** Replaces many files in a folder at once, and returns the names of those that it has replaced. */
export async function replaceFiles(
  sessionId: string,
  staged: string,
  folder: string,
  seen: ReadonlyMap<string, FileVersion>,
): Promise<Set<string>> {
  const replaced = new Set<string>();
  // Each is one line in the script.
  const lines = [...seen].flatMap(([name, { size, mtime }]) =>
    name.includes("\n") ? [] : `${size} ${mtime} ./${name}`,
  );
  for (const group of inCommands(lines)) {
    const args = [...[staged, folder].map(quotePath), ...group.map(shellQuote)];
    const output = await runWhereSame(sessionId, folder, SCRIPT, args).then(outputOf, (error) => {
      if (isSessionUnavailableError(error)) throw error;
      return ""; // Whoever replaces the rest one by one learns what is wrong.
    });
    for (const line of output.split("\n").slice(0, -1)) replaced.add(line.slice("./".length));
  }
  return replaced;
}
