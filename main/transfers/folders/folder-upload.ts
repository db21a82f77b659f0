import { coreFailure } from "../../../bridge/error-kinds.ts";
import type { ConflictPolicy } from "../../../bridge/records/transfers.ts";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { runRemoteCommand } from "../../sftp/remote-command.ts";
import { stagingName } from "../../sftp/staging.ts";
import { sshManager } from "../../ssh/manager.ts";
import { isRegularFile } from "../file-kinds.ts";
import { inGroups } from "../in-groups.ts";
import { unlessMissing } from "../targets.ts";
import type { TransferJob, TransferSpec } from "../transfer-job.ts";
import { sftpBatchUpload } from "./batch.ts";
import { filterUnchangedFiles, policyComparesContent } from "./changed-files.ts";
import { runFolderJob, showPhase, throttled } from "./folder-rows.ts";
import { findPathCollisions } from "./local-paths.ts";
import { assertExtrasRemoved, removeRemoteExtras } from "./mirror.ts";
import { type BatchTransferFile, collectDirTree, collectLocalDirTree, type Tree } from "./trees.ts";

const DIRS_PER_COMMAND = 50;
const FILES_PER_REPORT = 200;

/** Makes the remote folder a copy of the local one. */
export const uploadDirectory = (job: TransferJob, policy: ConflictPolicy): Promise<void> =>
  runFolderJob(job, async (rows) => {
    const { sessionId, remotePath } = job.spec;
    showPhase(job, "准备传输...");
    // For a mirror, no entry may be missing from the list, because its remote copy would be deleted.
    const tree = await collectLocalDirTree(job, policy !== "mirror");
    if (policy === "skip") return job.complete({ filename: "已跳过（同名目标保留）", hidden: true });

    const isNewFolder = !(await unlessMissing(sshManager.sftpStat(sessionId, remotePath)));
    const files = policyComparesContent(policy) && !isNewFolder ? await changedFiles(job, tree.files) : tree.files;
    // Extras are removed first, because a file may be in the place of a folder that has to be created.
    const remainingExtras = policy === "mirror" && !isNewFolder ? await cleanMirror(job, tree) : [];
    await ensureRemoteDirs(job, [remotePath, ...tree.dirs.map((directory) => directory.remotePath)]);
    // Only now, because the check creates a directory in the target folder.
    await assertNoCollisions(job, tree);

    rows.announce(files);
    await sftpBatchUpload({ job, files, listener: rows, isNewFolder });
    if (rows.failed.size > 0) throw coreFailure("目录上传有 {} 个文件失败", { values: [rows.failed.size] });
    assertExtrasRemoved(remainingExtras);
    job.complete({ filename: `完成 ${files.length} 项`, size: files.length, transferred: files.length, hidden: true });
  });

const showCount = (job: TransferJob, phase: string) => (done: number, total: number) => {
  if (done % FILES_PER_REPORT === 0 || done === total) showPhase(job, `${phase} ${done}/${total}`, done, total);
};

function changedFiles(job: TransferJob, files: BatchTransferFile[]): Promise<BatchTransferFile[]> {
  showPhase(job, "比对远端文件...");
  const readTarget = async ({ remotePath }: BatchTransferFile) => {
    const target = await sshManager.sftpStat(job.spec.sessionId, remotePath);
    return isRegularFile(target) ? target : undefined;
  };
  return filterUnchangedFiles(job, files, readTarget, showCount(job, "比对远端文件"));
}

async function cleanMirror(job: TransferJob, source: Tree): Promise<string[]> {
  showPhase(job, "扫描远端多余文件...");
  const onScan = throttled(500, (files: number, dirs: number) =>
    showPhase(job, `扫描远端 ${files} 文件 / ${dirs} 目录...`),
  );
  return removeRemoteExtras(job, source, await collectDirTree(job, onScan), showCount(job, "清理远端多余文件"));
}

async function assertNoCollisions({ spec }: TransferJob, { dirs, files }: Tree): Promise<void> {
  const remotePaths = [...dirs, ...files].map(({ remotePath }) => remotePath);
  const collisions = findPathCollisions(remotePaths, true);
  if (collisions.length === 0 || !(await ignoresCaseOnServer(spec))) return;
  throw coreFailure("本地目录包含服务器无法区分的同名路径: {}", { values: [collisions.slice(0, 3).join(", ")] });
}

async function ignoresCaseOnServer({ sessionId, remotePath }: TransferSpec): Promise<boolean> {
  const probe = stagingName("case");
  try {
    await sshManager.sftpMkdir(sessionId, `${remotePath}/${probe}`);
  } catch {
    return false; // No directory can be created there, so this cannot be tested.
  }
  try {
    const found = await unlessMissing(sshManager.sftpStat(sessionId, `${remotePath}/${probe.toUpperCase()}`));
    return found !== undefined;
  } finally {
    await sshManager.sftpRmdir(sessionId, `${remotePath}/${probe}`);
  }
}

async function ensureRemoteDirs({ spec, signal }: TransferJob, directories: string[]): Promise<void> {
  for (const group of inGroups(directories, DIRS_PER_COMMAND)) {
    signal.throwIfAborted();
    await runRemoteCommand(spec.sessionId, `mkdir -p -- ${group.map(shellQuote).join(" ")}`).catch((cause) => {
      throw coreFailure("创建远程目录失败: {}", { values: [cause], cause });
    });
  }
}
