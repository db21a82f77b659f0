import path from "node:path/posix";
import { coreFailure, textForUser } from "../../../bridge/error-kinds.ts";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { stagedTree } from "../remote-cleanup.ts";
import { outputOf, quotePath } from "../remote-command.ts";
import { runStaged } from "../staged-operation.ts";
import { renameToFreeName } from "./free-name.ts";
import { type Mark, runMarked } from "./mark.ts";
import { OTHER_FILES_EXIT_CODE, SHELL_FUNCTIONS } from "./shell-functions.ts";
import { whileReading } from "./uses.ts";

/*
 * Copies again what was written while it was copied, since that may have become a mixture. A file that has only grown
 * is as good as whole. Prints those that do not settle, or "!" if one cannot be copied.
 */
const COPY_AGAIN_SCRIPT = `
from="$1" to="$2" options="$3"; shift 3
for file; do
  copy="$to\${file#"$from"}"
  for attempt in 1 2 3 4; do
    [ -f "$file" ] && ! cmp -s "$file" "$copy" || continue 2
    if [ -f "$copy" ]; then head -c "$(($(wc -c <"$copy")))" "$file" | cmp -s - "$copy" && continue 2; fi
    [ $attempt != 4 ] || break
    cp $options "$file" "$copy" && continue
    [ -e "$file" ] || continue 2
    echo '!'
    exit
  done
  printf '%s\\n' "$file"
done
`;

/** Prints something if the copy holds a file whose original is gone. */
const FIND_ORPHANS_SCRIPT = `
from="$1" to="$2"; shift 2
for copy; do
  original="$from\${copy#"$to"}"
  [ -e "$original" ] || [ -L "$original" ] || { echo "$copy"; break; }
done
`;

const INCOMPLETE_EXIT_CODE = 10;

const COPY_SCRIPT = `${SHELL_FUNCTIONS}
name="$1" options="$2" from="$3" to="$4"
find_mark "$5"
cp $options "$from" "$to"
code=$?
# What others are about to put into the source under a staging name would stay in the copy for ever.
if [ -d "$to" ] && [ ! -L "$to" ]; then (cd "$to" && find . -name '.zyravik-*.part*' -prune -exec rm -rf {} +); fi
if [ $code != 0 ] || ! exists "$from"; then
  exists "$to" || exit $code
  orphan=$(find "$to" ! -type d -exec sh -c ${shellQuote(FIND_ORPHANS_SCRIPT)} sh "$from" "$to" {} + | head -n 1)
  [ -z "$orphan" ] && exists "$from" || exit ${INCOMPLETE_EXIT_CODE}
  exit $code
fi
changed=$(find "$from" -type f ! -name '.zyravik-*.part*' $is_newer "$mark" -exec sh -c ${shellQuote(COPY_AGAIN_SCRIPT)} sh "$from" "$to" "$options" {} +)
case "$newline$changed$newline" in *"$newline!$newline"*) exit 1 ;; esac
printf '%s\n' "$changed" | head -n 1
exit 0
`;

interface Copying {
  sessionId: string;
  /** The options of `cp`. */
  options: string;
  sourcePath: string;
  stagingPath: string;
  /** Names what is kept of the copy if its source is deleted meanwhile. */
  destinationPath: string;
  /** Is set in `markDirectory`. */
  mark: Mark;
  markDirectory: string;
  /** Puts the copy in place. The sentence that it may return is for the user. */
  place(): Promise<string | undefined>;
}

/**
 * Copies a file or directory on the server to a staging path and puts it in place. May return a sentence for the user.
 */
export function copyThroughStaging(copying: Copying): Promise<string | undefined> {
  const { sessionId, options, sourcePath, stagingPath, destinationPath, mark, markDirectory } = copying;
  const leftover = stagedTree({ sessionId }, { staging: stagingPath });
  const args = [mark.name, shellQuote(options), ...[sourcePath, stagingPath, markDirectory].map(quotePath)];
  const command = `sh -c ${shellQuote(COPY_SCRIPT)} sh ${args.join(" ")}`;

  const copy = async (signal: AbortSignal) => {
    const result = await runMarked(sessionId, command, mark, signal);
    if (result.code === OTHER_FILES_EXIT_CODE) throw coreFailure("服务器的命令行看到的文件与 SFTP 不同，无法复制");
    if (result.code === INCOMPLETE_EXIT_CODE) {
      // Nothing else may be left of the source.
      leftover.drop();
      const kept = await renameToFreeName(sessionId, stagingPath, `${path.normalize(destinationPath)}.incomplete`);
      throw coreFailure("复制期间源文件被删除，已复制的部分保留在: {}", { values: [kept] });
    }
    return outputOf(result).trimEnd();
  };
  return runStaged(sessionId, leftover, async (signal) => {
    const unsettled = await whileReading(sessionId, sourcePath, () => copy(signal));
    const notice = await copying.place();
    if (notice || !unsettled) return notice;
    return textForUser(coreFailure("文件在复制期间不断变化，副本可能不一致: {}", { values: [unsettled] }));
  });
}
