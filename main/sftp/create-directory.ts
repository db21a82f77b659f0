import { kindOf } from "../../bridge/error-kinds.ts";
import { sshManager } from "../ssh/manager.ts";
import { requireRemotePathInfo, targetExists } from "./path-info.ts";

export async function createDirectory(sessionId: string, path: string): Promise<void> {
  try {
    await sshManager.sftpMkdir(sessionId, path);
  } catch (error) {
    // SFTP has no status code for an existing name, and servers report only "Failure".
    const isTaken = await requireRemotePathInfo(sessionId, path).then(
      ({ kind }) => kind !== "missing",
      () => false,
    );
    throw isTaken && kindOf(error) === undefined ? targetExists(path) : error;
  }
}
