import { kindOf } from "../../../bridge/error-kinds.ts";
import { sshManager } from "../../ssh/manager.ts";
import { KeyedQueues } from "../../utils/serial-queue.ts";

const renames = new KeyedQueues();

/**
 * Runs something that takes a name which has to be free. Where a disk has no hard links, the server first looks whether
 * the name is free and then renames the file, so only one at a time may do this. A disk may also take names for one that
 * differ in case.
 */
export function whileTakingName<Result>(
  sessionId: string,
  newPath: string,
  rename: () => Promise<Result>,
): Promise<Result> {
  return renames.run(keyOnServer(sessionId, newPath), rename);
}

/** Names a path among those of all servers, in whatever case it is written. */
export function keyOnServer(sessionId: string, path: string): string {
  const { host } = sshManager.getConnectionConfig(sessionId) ?? {};
  return `${host} ${path.normalize().toLowerCase()}`;
}

/** Fails if the new path exists. */
export const renameIfFree = (sessionId: string, oldPath: string, newPath: string): Promise<void> =>
  whileTakingName(sessionId, newPath, () => sshManager.sftpRename(sessionId, oldPath, newPath));

/** Renames a path to `wanted`, or to the first free name that begins like it. */
export async function renameToFreeName(sessionId: string, oldPath: string, wanted: string): Promise<string> {
  for (let count = 1; ; count++) {
    const newPath = count > 1 ? `${wanted}${count}` : wanted;
    try {
      await renameIfFree(sessionId, oldPath, newPath);
      return newPath;
    } catch (error) {
      if (kindOf(error) !== "target-changed") throw error;
    }
  }
}
