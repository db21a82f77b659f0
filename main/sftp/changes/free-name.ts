import { kindOf } from "../../../bridge/error-kinds.ts";
import { sshManager } from "../../ssh/manager.ts";

/** Renames a path to `wanted`, or to the first free name that begins like it. */
export async function renameToFreeName(sessionId: string, oldPath: string, wanted: string): Promise<string> {
  for (let count = 1; ; count++) {
    const newPath = count > 1 ? `${wanted}${count}` : wanted;
    try {
      await sshManager.sftpRename(sessionId, oldPath, newPath);
      return newPath;
    } catch (error) {
      if (kindOf(error) !== "target-changed") throw error;
    }
  }
}
