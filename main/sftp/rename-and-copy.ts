import path from "node:path/posix";
import { coreFailure } from "../../bridge/error-kinds.ts";
import type { PathConflictPolicy } from "../../bridge/records/transfers.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { LONG_COMMAND_TIMEOUT_MS } from "../ssh/commands.ts";
import { sshManager } from "../ssh/manager.ts";
import { fillAndMerge } from "./merge.ts";
import { type ExistingPathInfo, requireRemotePathInfo, targetExists } from "./path-info.ts";
import { stagedTree } from "./remote-cleanup.ts";
import { quotePath, runRemoteCommand } from "./remote-command.ts";
import { assertReplaceCompatible, isLinkOrSpecial, replaceRemotePath } from "./replace.ts";
import { runStaged } from "./staged-operation.ts";
import { createRemoteStagingPath, stagingName } from "./staging.ts";

export async function rename(
  sessionId: string,
  oldPath: string,
  newPath: string,
  policy: PathConflictPolicy = "error",
): Promise<void> {
  if (path.normalize(oldPath) === path.normalize(newPath)) return;
  const source = await requireSource(sessionId, oldPath);
  const destination = await requireRemotePathInfo(sessionId, newPath);
  if (destination.kind !== "missing") {
    if (policy === "error") throw targetExists(newPath);
    if (policy === "merge") throw coreFailure("移动操作不支持合并目录，请使用复制合并");
    assertReplaceCompatible(source, destination);
  }
  const move = (from: string) =>
    destination.kind === "missing"
      ? sshManager.sftpRename(sessionId, from, newPath)
      : replaceRemotePath(sessionId, from, newPath, destination);
  try {
    return await move(oldPath);
  } catch (error) {
    // A server cannot rename a file from one file system to another.
    if (await areOnOneDisk(sessionId, oldPath, path.dirname(newPath))) throw error;
  }
  const readInode = `ls -di -- ${shellQuote(oldPath)} | { read -r inode rest; echo "$inode"; }`;
  const inode = (await runRemoteCommand(sessionId, readInode)).trim();
  const stagingPath = createRemoteStagingPath(newPath, "move");
  const moveThroughStaging = async (signal: AbortSignal) => {
    const command = `cp -a -- ${shellQuote(oldPath)} ${shellQuote(stagingPath)}`;
    await runRemoteCommand(sessionId, command, LONG_COMMAND_TIMEOUT_MS, signal);
    await move(stagingPath);
  };
  await runStaged(sessionId, stagedTree({ sessionId }, { staging: stagingPath }), moveThroughStaging);
  // If both paths lead to the same directory, which is mounted twice, the copy has taken the place of the original.
  const removeOriginal = `[ "$(${readInode})" != ${shellQuote(inode)} ] || rm -rf -- ${shellQuote(oldPath)}`;
  await runRemoteCommand(sessionId, removeOriginal, LONG_COMMAND_TIMEOUT_MS).catch((cause) => {
    throw coreFailure("已移动到新位置，但未能删除原来的项目: {}", { values: [cause], cause });
  });
}

/**
 * Also returns true if this cannot be determined. The server's own error is then reported. One disk can be mounted in
 * several places, and one mounted disk can consist of several volumes: a rename crosses neither border.
 */
async function areOnOneDisk(sessionId: string, ...paths: [string, string]): Promise<boolean> {
  const describe = `echo "$(stat -c %d "$path")$(df -P "$path" | sed '1d; s/.*%//')"`;
  try {
    const output = await runRemoteCommand(
      sessionId,
      `for path in ${paths.map(shellQuote).join(" ")}; do ${describe}; done 2>/dev/null`,
    );
    const [first, second] = output.trim().split("\n");
    return first === second;
  } catch {
    return true;
  }
}

/** Checks whether the user may create files in the directory. Being allowed to write to a file in it is not enough. */
const mayWriteTo = async (sessionId: string, directory: string): Promise<boolean> =>
  (await runRemoteCommand(sessionId, `[ -w ${shellQuote(directory)} ] || echo no`)) === "";

/** The copy is made under a staging name, so that an incomplete destination is never visible. */
export async function copy(
  sessionId: string,
  sourcePath: string,
  destinationPath: string,
  isRecursive: boolean,
  policy: PathConflictPolicy = "error",
): Promise<void> {
  if (path.normalize(sourcePath) === path.normalize(destinationPath)) throw coreFailure("源路径与目标路径不能相同");
  const source = await requireSource(sessionId, sourcePath);
  if (isLinkOrSpecial(source)) throw coreFailure("不支持复制此类型: {}", { values: [sourcePath] });
  const isDirectory = source.kind === "directory";
  if (isDirectory && !isRecursive) throw coreFailure("复制目录必须启用递归模式");
  const runCopy = (from: string, to: string, signal?: AbortSignal) => {
    const command = `${isDirectory ? "cp -R" : "cp"} -- ${shellQuote(from)} ${shellQuote(to)}`;
    return runRemoteCommand(sessionId, command, LONG_COMMAND_TIMEOUT_MS, signal);
  };

  const destination = await requireRemotePathInfo(sessionId, destinationPath);
  if (destination.kind !== "missing") {
    if (policy === "error") throw targetExists(destinationPath);
    if (policy === "merge") {
      if (!isDirectory || destination.kind !== "directory") throw coreFailure("合并策略只适用于两个目录");
      return mergeCopy(sessionId, sourcePath, destinationPath);
    }
    assertReplaceCompatible(source, destination);
  }

  const isLocked = destination.kind === "file" && !(await mayWriteTo(sessionId, path.dirname(destinationPath)));
  const stagingPath = isLocked ? stagingName("copy") : createRemoteStagingPath(destinationPath, "copy");
  const copyThroughStaging = async (signal: AbortSignal) => {
    await runCopy(sourcePath, stagingPath, signal);
    const staged = await requireRemotePathInfo(sessionId, stagingPath);
    if (staged.kind !== source.kind) throw coreFailure("复制暂存目标类型校验失败");
    if (destination.kind === "missing") await sshManager.sftpRename(sessionId, stagingPath, destinationPath);
    else await replaceRemotePath(sessionId, stagingPath, destinationPath, destination);
  };
  await runStaged(sessionId, stagedTree({ sessionId }, { staging: stagingPath }), copyThroughStaging);
}

/** Gives each of the files in the directory $1 the owner and mode of the one that it will replace in $2. */
const KEEP_ATTRIBUTES_SCRIPT = `
attributes() { stat -c '%u:%g %a' "$1" 2>/dev/null || stat -f '%u:%g %Lp' "$1"; }
staging="$1" target="$2"; shift 2
for new; do
  old="$target\${new#"$staging"}"
  [ -f "$old" ] && [ ! -L "$old" ] || continue
  kept=$(attributes "$old") || exit
  [ "$kept" != "$(attributes "$new")" ] || continue
  chown "\${kept% *}" "$new" 2>/dev/null
  chmod "\${kept#* }" "$new" || exit
done
`;

/** Copies the contents of a directory into another one. Nothing there is replaced before all of it has been copied. */
const mergeCopy = (sessionId: string, sourcePath: string, targetPath: string): Promise<void> =>
  fillAndMerge(sessionId, targetPath, (stagingPath, signal) => {
    const [source, staging, target] = [`${sourcePath}/.`, stagingPath, targetPath].map(quotePath);
    const keepAttributes = `sh -c ${shellQuote(KEEP_ATTRIBUTES_SCRIPT)} sh ${staging} ${target}`;
    const command = `cp -R ${source} ${staging} && find ${staging} -type f -exec ${keepAttributes} {} +`;
    return runRemoteCommand(sessionId, command, LONG_COMMAND_TIMEOUT_MS, signal);
  });

async function requireSource(sessionId: string, sourcePath: string): Promise<ExistingPathInfo> {
  const source = await requireRemotePathInfo(sessionId, sourcePath);
  if (source.kind === "missing") throw coreFailure("源路径不存在: {}", { values: [sourcePath] });
  return source;
}
