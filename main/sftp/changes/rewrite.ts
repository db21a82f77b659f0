import path from "node:path/posix";
import { coreFailure, errorOfKind, kindOf } from "../../../bridge/error-kinds.ts";
import type { FileVersion } from "../../../bridge/records/transfers.ts";
import { quotePath } from "../remote-command.ts";
import { defineRepair } from "../repairs.ts";
import { createRemoteStagingPath, withoutStagingNames } from "../staging.ts";
import { overwriteOverSftp } from "./overwrite.ts";
import { oldFileKept, showRemark } from "./replaced-file.ts";
import { OTHER_FILES_EXIT_CODE, runWhereSame, SHELL_PATIENCE_MS } from "./same-tree.ts";
import { noteUse } from "./uses.ts";

/*
 * Writes the content of file $1 into the existing file $2, which keeps its inode, and therefore its owner, group and
 * other attributes. $3 is an unused path: "$3.new" holds the new content and "$3.old" the old content while they are
 * needed. The file is cut to its length only after it was written over, so it never gives away the room that its old
 * content needs.
 *
 * The script keeps running after the connection is lost. If the script itself was killed, `finish` completes its work.
 * It is safe to run `finish` while the first script is still working, since both write the same bytes to the same
 * positions.
 */
const REWRITE_SCRIPT = `
trap '' HUP PIPE
new="$3.new" old="$3.old"
length() { echo "$(($(wc -c <"$1")))"; }
same() { [ "$(cksum <"$1")" = "$(cksum <"$2")" ]; }
begins_with() { [ "$(cksum <"$2")" = "$(head -c "$(length "$2")" "$1" | cksum)" ]; }
write() { cat <"$1" 1<>"$2"; }
cut() { dd if=/dev/null of="$1" bs=1 count=0 seek="$2" 2>/dev/null; }
put() {
  write "$1" "$2" && begins_with "$2" "$1" || return
  [ "$(length "$2")" -le "$(length "$1")" ] || cut "$2" "$(length "$1")"
}

# Prints the first position from $3 on at which two files differ, or the one after the end of the shorter file.
differ_at() {
  at=$(tail -c "+$3" "$1" | { tail -c "+$3" "$2" | LC_ALL=C cmp - /dev/fd/3 2>/dev/null; } 3<&0)
  at=\${at%, line*}
  if [ -n "$at" ]; then echo $(($3 + \${at##* } - 1)); return; fi
  if [ "$(length "$1")" -lt "$(length "$2")" ]; then echo $(($(length "$1") + 1)); else echo $(($(length "$2") + 1)); fi
}

# Whether the file is as an interrupted \`put\` leaves it: some old, some new, and then old content again.
is_unfinished() {
  at=$(differ_at "$1" "$old" 1)
  at=$(differ_at "$1" "$new" "$at")
  [ "$(tail -c "+$at" "$1" | cksum)" = "$(tail -c "+$at" "$old" | cksum)" ]
}

# Whether the file still has the size and the time that the user has agreed to replace. Not every system tells the time.
is_as_agreed() {
  [ -z "$2" ] || { [ "$(length "$1")" = "$2" ] && [ "$(stat -c %Y "$1" 2>/dev/null || echo "$3")" = "$3" ]; }
}

rewrite() {
  [ ! -L "$2" ] || exit 3
  [ -f "$2" ] || exit 2
  [ -w "$2" ] || exit 13
  umask 077
  if ! { mv -f "$1" "$new" && cp "$2" "$old.part" && mv -f "$old.part" "$old"; }; then
    rm -f "$old.part"
    [ ! -e "$new" ] || mv -f "$new" "$1"
    exit 1
  fi
  old_length=$(length "$old") new_length=$(length "$new")
  kept=
  is_as_agreed "$2" "$4" "$5" && same "$old" "$2" || kept=old
  # Somebody may have replaced the file since.
  if write "$new" "$2" && begins_with "$2" "$new"; then
    written=$(length "$2")
    if [ "$written" -gt "$old_length" ] && [ "$new_length" -lt "$old_length" ]; then
      # Somebody has appended to it meanwhile.
      tail -c "+$((old_length + 1))" "$2" >>"$old"
      kept=old
    fi
    # What was appended to a shorter old content follows the new one.
    if [ "$new_length" -ge "$old_length" ] || [ "$written" -le "$new_length" ] || cut "$2" "$new_length"; then
      ! same "$new" "$2" || touch -r "$new" "$2" 2>/dev/null
      if [ -n "$kept" ]; then keep_old "$@"; else rm -f "$old"; fi
      rm -f "$new"
      return
    fi
  fi
  if is_unfinished "$2" && put "$old" "$2" 2>/dev/null; then
    rm -f "$old"
  else
    keep_old "$@"
  fi
  mv -f "$new" "$1"
  exit 1
}

keep_old() {
  kept="$(cd "\${3%/*}/" && pwd)/\${2##*/}.old"
  while [ -e "$kept" ]; do kept="$kept.old"; done
  mv "$old" "$kept"
  printf 'kept in %s\\n' "$kept"
}

finish() {
  if [ -e "$old" ] && [ -e "$new" ] && is_unfinished "$2"; then
    # There may be no room for the new content.
    if put "$new" "$2" || put "$old" "$2"; then rm -f "$old"; fi
  fi
  # Somebody else has written to the file since then, or a crash of the server has damaged it.
  if [ -e "$old" ]; then if same "$old" "$2"; then rm -f "$old"; else keep_old "$@"; fi; fi
  if [ -e "$new" ]; then
    case "\${1##*/}" in
      .zyravik-*) rm -f "$new" ;;
      *) if same "$new" "$2"; then rm -f "$new"; else mv -f "$new" "$1" || exit 1; fi ;;
    esac
  fi
  rm -f "$old.part"
}
`;

interface RewritePaths extends Record<string, string> {
  source: string;
  destination: string;
  work: string;
}

const unfinishedRewrite = defineRepair(
  "finish-rewrite",
  async (sessionId, paths: RewritePaths) => {
    const kept = await run(sessionId, paths, "finish");
    if (kept) showRemark(sessionId, oldFileKept(kept));
  },
  { isRetried: true },
);

/**
 * Moves a file's content into an existing file, for a user who may write to that file but not replace it. If the old
 * content is no longer what the user has `agreed` to replace, it is kept, and this returns a sentence for him.
 */
export async function rewriteRemoteFile(
  sessionId: string,
  source: string,
  destination: string,
  agreed?: FileVersion | null,
): Promise<string | undefined> {
  // The working files are placed beside the source, because the user is allowed to write there.
  const work = createRemoteStagingPath(source, "rewrite");
  const paths = { source, destination, work };
  const repair = await unfinishedRewrite({ sessionId }, paths).record();
  try {
    const rewriting = run(sessionId, paths, "rewrite", agreed);
    // Whoever moved it to another disk now would take a mixture along.
    noteUse(sessionId, destination, false, rewriting);
    const kept = await rewriting;
    repair.drop();
    return kept && oldFileKept(kept);
  } catch (error) {
    if (kindOf(error) === "unsupported") {
      repair.drop();
      const remark = await overwriteOverSftp(sessionId, source, destination, agreed);
      if (remark === false) throw permissionDenied(error);
      return remark;
    }
    await repair.carryOut();
    throw error;
  }
}

const permissionDenied = (cause?: unknown) =>
  coreFailure("服务器拒绝访问：没有权限", { kind: "permission-denied", cause });

async function run(
  sessionId: string,
  paths: RewritePaths,
  step: "rewrite" | "finish",
  agreed?: FileVersion | null,
): Promise<string | undefined> {
  const args = [paths.source, paths.destination, paths.work].map(quotePath);
  if (agreed) args.push(`${agreed.size}`, `${agreed.mtime}`);
  const script = `${REWRITE_SCRIPT}${step} "$@" && printf rewritten`;
  const patienceMs = step === "rewrite" ? SHELL_PATIENCE_MS : undefined;
  const result = await runWhereSame(sessionId, path.dirname(paths.work), script, args, { patienceMs });
  if (result.code === OTHER_FILES_EXIT_CODE) throw errorOfKind("unsupported", "The shell sees other files than SFTP");
  const { code, output, stderr } = result;
  const kept = /^kept in (.+)\n/s.exec(output)?.[1];
  if (code === 0 && output.endsWith("rewritten")) return kept;
  const [reason] = withoutStagingNames(stderr.trim()).split("\n", 1);
  if (kept) throw coreFailure("写入文件失败: {}。原内容保存在: {}", { values: [reason, kept] });
  if (code === 3) throw coreFailure("拒绝用文件替换远程符号链接");
  if (code === 2) throw coreFailure("服务器上没有此文件或目录", { kind: "not-found" });
  if (code === 13) throw permissionDenied();
  throw coreFailure("写入文件失败，原内容未变: {}", { values: [reason] });
}
