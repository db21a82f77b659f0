import { coreFailure, kindOf } from "../../bridge/error-kinds.ts";
import { chmod, chown, lstat, rename, unlink } from "../utils/drive-files.ts";

/** Replaces the destination with a finished staging file, which takes over the destination's mode and owner. */
export async function commitLocalStagingFile(stagingPath: string, destinationPath: string): Promise<void> {
  try {
    await inheritAttributes(stagingPath, destinationPath);
  } catch (error) {
    if (kindOf(error) !== "not-found") throw error;
  }
  await rename(stagingPath, destinationPath);
}

async function inheritAttributes(stagingPath: string, destinationPath: string): Promise<void> {
  const replaced = await lstat(destinationPath);
  if (replaced.isDirectory()) throw coreFailure("拒绝用文件替换本机文件夹: {}", { values: [destinationPath] });
  if (replaced.isSymbolicLink()) throw coreFailure("拒绝用文件替换本机符号链接: {}", { values: [destinationPath] });

  const staged = await lstat(stagingPath);
  const hasOtherOwner = process.platform !== "win32" && (staged.uid !== replaced.uid || staged.gid !== replaced.gid);
  // The owner is changed first, because that clears the setuid and setgid bits.
  if (hasOtherOwner) await chown(stagingPath, replaced.uid, replaced.gid);
  const mode = replaced.mode & 0o7777;
  if (hasOtherOwner || (staged.mode & 0o7777) !== mode) await chmod(stagingPath, mode);
}

/** Returns whether the file was removed. Pass only paths that `resolveDiscardableStagingPath` returned. */
export const removeManagedStagingFile = (stagingPath: string): Promise<boolean> =>
  unlink(stagingPath).then(
    () => true,
    () => false,
  );
