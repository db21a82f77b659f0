import path from "node:path/posix";
import { coreFailure } from "../../bridge/error-kinds.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { requireRemotePathInfo } from "../sftp/path-info.ts";
import { stagedTree } from "../sftp/remote-cleanup.ts";
import { quotePath } from "../sftp/remote-command.ts";
import { defineRepair, type Repair } from "../sftp/repairs.ts";
import { LONG_COMMAND_TIMEOUT_MS } from "../ssh/commands.ts";
import { isSessionUnavailableError } from "../ssh/lost-session.ts";
import { sshManager } from "../ssh/manager.ts";

/*
 * The merge runs on the server, because many archives contain file names that are not valid UTF-8, and the shell there
 * handles names as bytes.
 *
 * `check` looks for everything that could stop `merge` halfway, before anything is changed. `merge` only renames, so
 * each existing file is replaced atomically, and symbolic links are replaced, never followed. If a directory exists on
 * both sides, the existing one is kept, with its owner and mode.
 *
 * Trees can have thousands of directories, so the shell does not start a program for each one. It only prints what has
 * to be moved, and a single other process moves it. Two merges of the same directories may run at the same time; each
 * does what is left to do.
 */
const MERGE_SCRIPT = `
is_directory() { [ -d "$1" ] && [ ! -L "$1" ]; }
exists() { [ -e "$1" ] || [ -L "$1" ]; }
refuse() { printf '%s\\n' "$2" >&2; exit "$1"; }

check() {
  [ -r "$1" ] && [ -w "$1" ] && [ -x "$1" ] || chmod u+rwx "$1"
  [ -x "$2" ] || refuse 10 "$2"
  for new in "$1"/* "$1"/.[!.]* "$1"/..?*; do
    exists "$new" || continue
    old="$2/\${new##*/}"
    if is_directory "$old"; then
      is_directory "$new" || refuse 11 "$old"
      check "$new" "$old"
    elif [ ! -w "$2" ]; then
      refuse 10 "$2"
    elif [ -k "$2" ] && [ ! -O "$2" ] && [ -e "$old" ] && [ ! -O "$old" ] && [ "$(id -u)" != 0 ]; then
      refuse 12 "$old"
    fi
  done
}

merge() {
  for new in "$1"/* "$1"/.[!.]* "$1"/..?*; do
    exists "$new" || continue
    old="$2/\${new##*/}"
    if ! is_directory "$new"; then
      printf '%s\\0%s\\0' "$new" "$old"
    elif is_directory "$old"; then
      merge "$new" "$old"
    elif exists "$old" || [ ! -w "$new" ]; then
      move_directory "$new" "$old"
    else
      printf '%s\\0%s\\0' "$new" "$old"
    fi
  done
}

# Only a writable directory can move to another parent, and none takes the place of a file or a link.
move_directory() {
  is_locked=
  [ -w "$1" ] || { is_locked=1; chmod u+w "$1"; }
  rm -f "$2"
  mv "$1" "$2"
  [ -z "$is_locked" ] || chmod u-w "$2"
}

move_all() {
  if command -v perl >/dev/null; then
    perl -0 -ne 'chomp; push @pair, $_; next if @pair < 2;
      rename($pair[0], $pair[1]) or !lstat($pair[0]) or system("mv", "-f", "--", @pair); @pair = ()'
  else
    xargs -0 -n 2 mv -f --
  fi
}

if [ "$3" = check ]; then check "$1" "$2"; fi
merge "$1" "$2" | move_all
if [ -d "$1" ]; then find "$1" -depth -type d -exec rmdir {} + 2>/dev/null; fi
if exists "$1"; then exit 4; fi
printf merged
`;

/** The errors by the script's exit code. `path` is what the script has printed. */
const REFUSALS = new Map<unknown, (path: string) => Error>([
  [10, (path) => coreFailure("没有权限写入目录: {}", { values: [path] })],
  [11, (path) => coreFailure("拒绝用文件替换目录目标: {}", { values: [path] })],
  [12, (path) => coreFailure("没有权限替换文件: {}", { values: [path] })],
]);

interface MergePaths extends Record<string, string> {
  source: string;
  target: string;
}

const finishMerge = async (sessionId: string, paths: MergePaths) => void (await merge(sessionId, paths, false));
const unfinishedMerge = defineRepair("finish-merge", finishMerge, { isRetried: true });

/**
 * Moves the contents of the directory `source` into the directory `target`. Once files are being moved, none is
 * deleted: after a lost connection the merge is completed later, and files that cannot be moved are kept in a directory
 * that the user can see. `leftover` is the repair that would have deleted `source`.
 */
export async function mergeInto(sessionId: string, source: string, target: string, leftover: Repair): Promise<void> {
  // Both changes to the stored repairs are written to disk together, so one of the two is always recorded.
  leftover.drop();
  const unfinished = await unfinishedMerge({ sessionId }, { source, target }).record();
  let refusal: Error | undefined;
  try {
    refusal = await merge(sessionId, { source, target }, true);
    unfinished.drop();
  } catch (error) {
    await unfinished.carryOut();
    if (!isSessionUnavailableError(error)) throw error;
    throw coreFailure("连接已断开，解压出的文件会在重新连接后全部放入目标目录", { kind: "session-unavailable" });
  }
  if (!refusal) return;
  await stagedTree({ sessionId }, { staging: source }).carryOut();
  throw refusal;
}

/** Returns the reason if the merge was refused before anything was changed. */
async function merge(sessionId: string, { source, target }: MergePaths, isFirst: boolean): Promise<Error | undefined> {
  const paths = [source, target].map(quotePath).join(" ");
  const command = `sh -c ${shellQuote(MERGE_SCRIPT)} sh ${paths} ${isFirst ? "check" : "finish"}`;
  const { code, output, stderr } = await sshManager.execWithStatus(sessionId, command, LONG_COMMAND_TIMEOUT_MS);
  if (code === 0 && output.endsWith("merged")) return undefined;
  const refusal = REFUSALS.get(code)?.(stderr.trim());
  if (refusal) return refusal;
  if ((await requireRemotePathInfo(sessionId, source)).kind === "missing") return undefined;
  const rest = await showRest(sessionId, source, target);
  throw coreFailure("部分文件未能放入目标目录，它们保留在: {}", { values: [rest], cause: stderr });
}

/** Renames the directory with the files that could not be moved, so that the user can see it. */
async function showRest(sessionId: string, source: string, target: string): Promise<string> {
  for (let count = 1; ; count++) {
    const rest = path.join(path.dirname(source), `${path.basename(target)}.unpacked${count > 1 ? count : ""}`);
    if ((await requireRemotePathInfo(sessionId, rest)).kind !== "missing") continue;
    await sshManager.sftpRename(sessionId, source, rest);
    return rest;
  }
}
