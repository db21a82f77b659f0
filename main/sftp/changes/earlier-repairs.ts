import path from "node:path/posix";
import { coreFailure, textForUser } from "../../../bridge/error-kinds.ts";
import { sshManager } from "../../ssh/manager.ts";
import { unlessMissing } from "../../utils/unless-missing.ts";
import { requireRemotePathInfo } from "../path-info.ts";
import { assertManaged } from "../remote-cleanup.ts";
import { defineRepair } from "../repairs.ts";
import { renameIfFree, renameToFreeName } from "./free-name.ts";
import { showRemark } from "./replaced-file.ts";

/* Repairs that earlier versions have recorded. They may have been left on a server that is rarely connected. */

interface ReplacedPaths extends Record<string, string> {
  /** Where the replaced folder was set aside. */
  backupPath: string;
  destinationPath: string;
}

const isMissing = async (sessionId: string, remotePath: string): Promise<boolean> =>
  (await requireRemotePathInfo(sessionId, remotePath)).kind === "missing";

async function showReplaced(sessionId: string, { backupPath, destinationPath }: ReplacedPaths): Promise<void> {
  assertManaged(backupPath);
  if (await isMissing(sessionId, backupPath)) return;
  const kept = await renameToFreeName(sessionId, backupPath, `${destinationPath}.old`);
  showRemark(sessionId, textForUser(coreFailure("替换被中断，原来的内容保留在: {}", { values: [kept] })));
}

defineRepair(
  "restore-replaced",
  async (sessionId, paths: ReplacedPaths) => {
    assertManaged(paths.backupPath);
    if (await isMissing(sessionId, paths.backupPath)) return;
    if (!(await isMissing(sessionId, paths.destinationPath))) return showReplaced(sessionId, paths);
    await renameIfFree(sessionId, paths.backupPath, paths.destinationPath);
  },
  { isRetried: true },
);

defineRepair(
  "delete-replaced",
  async (sessionId, paths: ReplacedPaths & { mark: string }) => {
    await showReplaced(sessionId, paths);
    await removeMark(sessionId, path.join(path.dirname(paths.backupPath), paths.mark));
  },
  { isRetried: true },
);

defineRepair("remove-marks", async (sessionId, marks: Record<string, string>) => {
  for (const mark of Object.values(marks)) await removeMark(sessionId, mark);
});

async function removeMark(sessionId: string, mark: string): Promise<void> {
  assertManaged(mark);
  await unlessMissing(sshManager.sftpUnlink(sessionId, mark));
}
