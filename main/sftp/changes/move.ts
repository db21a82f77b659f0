import path from "node:path/posix";
import { coreFailure, kindOf, textForUser } from "../../../bridge/error-kinds.ts";
import type { PathConflictPolicy } from "../../../bridge/records/transfers.ts";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { LONG_COMMAND_TIMEOUT_MS } from "../../ssh/commands.ts";
import { isSessionUnavailableError } from "../../ssh/lost-session.ts";
import { requireRemotePathInfo, targetExists } from "../path-info.ts";
import { quotePath, runRemoteCommand } from "../remote-command.ts";
import { createRemoteStagingPath } from "../staging.ts";
import { compare } from "./compare.ts";
import { copyThroughStaging } from "./copying.ts";
import { renameIfFree } from "./free-name.ts";
import { Mark } from "./mark.ts";
import { assertReplaceCompatible, putInPlace, replaceFile } from "./replace.ts";
import { SHELL_FUNCTIONS } from "./shell-functions.ts";
import { untilUnused } from "./uses.ts";

/** Renames a file or directory, or moves it to another disk. May return a sentence for the user. */
export async function move(
  sessionId: string,
  oldPath: string,
  newPath: string,
  policy: PathConflictPolicy = "error",
): Promise<string | undefined> {
  if (path.normalize(oldPath) === path.normalize(newPath)) return undefined;
  const [source, destination] = await Promise.all([
    requireRemotePathInfo(sessionId, oldPath),
    requireRemotePathInfo(sessionId, newPath),
  ]);
  if (source.kind === "missing") throw coreFailure("源路径不存在: {}", { values: [oldPath] });
  if (destination.kind !== "missing") {
    if (policy === "error") throw targetExists(newPath);
    if (policy === "merge") throw coreFailure("移动操作不支持合并目录，请使用复制合并");
    assertReplaceCompatible(source, destination);
  }

  const isSourceUnused = untilUnused(sessionId, oldPath);
  const setMark = () => new Mark(sessionId, [path.dirname(newPath)]);
  // It is set before this waits for others, since the user has decided about what lies there now.
  let mark = destination.kind === "directory" ? setMark() : undefined;
  try {
    await isSourceUnused;
    if (destination.kind === "missing") {
      if (await renameOnDisk(sessionId, oldPath, newPath)) return undefined;
    } else {
      await untilUnused(sessionId, newPath);
      if (destination.kind === "file" && (await replaceFile(sessionId, oldPath, newPath, destination)))
        return undefined;
    }

    const marked = mark ?? setMark();
    mark = marked;
    const place = (from: string) => putInPlace(sessionId, from, newPath, destination, marked);
    const relation = destination.kind === "missing" ? "far" : await compare(sessionId, oldPath, newPath);
    if (relation === "same") return undefined;
    return await (relation === "near" ? place(oldPath) : moveToOtherDisk(sessionId, oldPath, newPath, place));
  } finally {
    await mark?.remove();
  }
}

/** Returns false if the new path is on another disk, to which a server cannot rename a file. */
async function renameOnDisk(sessionId: string, oldPath: string, newPath: string): Promise<boolean> {
  try {
    await renameIfFree(sessionId, oldPath, newPath);
    return true;
  } catch (error) {
    if (kindOf(error) !== undefined || (await compare(sessionId, oldPath, newPath)) === "near") throw error;
    return false;
  }
}

async function moveToOtherDisk(
  sessionId: string,
  sourcePath: string,
  destinationPath: string,
  placeFrom: (stagingPath: string) => Promise<string | undefined>,
): Promise<string | undefined> {
  const markDirectory = path.dirname(sourcePath);
  const mark = new Mark(sessionId, [markDirectory]);
  const stagingPath = createRemoteStagingPath(destinationPath, "move");
  const place = () => placeFrom(stagingPath);
  const copying = { sessionId, options: "-a", sourcePath, stagingPath, destinationPath, mark, markDirectory, place };
  try {
    const notice = await copyThroughStaging(copying);
    // With the copy in its place, the move has happened, whatever becomes of the source.
    return (await removeCopied(sessionId, sourcePath, destinationPath, mark)) ?? notice;
  } finally {
    await mark.remove();
  }
}

/** Prints those of the files or directories, each followed by NUL, that the copy holds as well. */
const PRINT_COPIED_SCRIPT = `
from="$1" to="$2"; shift 2
for original; do
  copy="$to\${original#"$from"}"
  if [ -e "$copy" ] || [ -L "$copy" ]; then printf '%s\\0' "$original"; fi
done
`;

/*
 * Somebody may write to a file while the others are looked at, so each is tested again right before it is deleted. Not
 * every `find` can do that by itself. One without paths would search the current directory.
 */
const DELETE_UNCHANGED_SCRIPT = `
is_newer="$1" mark="$2"; shift 2
[ $# != 0 ] || exit 0
find "$@" -maxdepth 0 ! -type d ! $is_newer "$mark" -delete 2>/dev/null ||
  find "$@" -prune ! -type d ! $is_newer "$mark" -exec rm -f {} + 2>/dev/null
`;

/* Only what has not changed since the copy began is in the copy as it is. */
const REMOVE_COPIED_SCRIPT = `${SHELL_FUNCTIONS}
name="$1" from="$2" to="$3"
find_mark "\${from%/*}"
copied() { find "$from" -xdev -depth "$@" -exec sh -c ${shellQuote(PRINT_COPIED_SCRIPT)} sh "$from" "$to" {} +; }
copied ! -type d ! $is_newer "$mark" |
  xargs -0 -n 100 sh -c ${shellQuote(DELETE_UNCHANGED_SCRIPT)} sh $is_newer "$mark"
copied -type d | xargs -0 -n 100 rmdir 2>/dev/null
! exists "$from" || printf left
`;

/** Returns a sentence for the user if something is left of the source. */
async function removeCopied(
  sessionId: string,
  sourcePath: string,
  copyPath: string,
  mark: Mark,
): Promise<string | undefined> {
  const args = [mark.name, ...[sourcePath, copyPath].map(quotePath)].join(" ");
  const command = `sh -c ${shellQuote(REMOVE_COPIED_SCRIPT)} sh ${args}`;
  try {
    const output = await runRemoteCommand(sessionId, command, LONG_COMMAND_TIMEOUT_MS);
    if (output !== "left") return undefined;
    return textForUser(coreFailure("已移动。其间有变化或无法删除的内容仍在原处: {}", { values: [sourcePath] }));
  } catch (error) {
    const reason = isSessionUnavailableError(error) ? coreFailure("连接已断开") : error;
    return textForUser(coreFailure("已移动到新位置，但未能删除原来的项目: {}", { values: [reason] }));
  }
}
