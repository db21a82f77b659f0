import { kindOf } from "../../../bridge/error-kinds.ts";
import { readableNames } from "../../../bridge/remote-names.ts";
import { getActiveSessionId, getCurrentPath } from "../../remote-fs/active-session.ts";
import { notifyLoadFailure } from "../../remote-fs/load-directory.ts";
import { selectDir } from "../../remote-fs/navigation.ts";
import { resolveTypedPath } from "../../remote-fs/typed-path.ts";
import { errorMessage } from "../../state/error-message.ts";
import { generateId } from "../../state/generate-id.ts";
import { notify } from "../../state/notify.ts";
import { t } from "../../texts/index.ts";
import { isUnedited } from "../operations/names.ts";

/** Goes to a path that the user has typed, when it can be listed. */
export async function handleEditPathSubmit(sessionId: string, typed: string): Promise<void> {
  const text = typed.trim();
  const currentPath = getCurrentPath(sessionId);
  if (!text || isUnedited(typed, readableNames(currentPath))) return;
  if (!text.includes("/") && text !== "~") return notify("error", t("sftp.invalidPathRule"));
  let path: string;
  try {
    path = resolveTypedPath(sessionId, text);
  } catch (error) {
    return notify("error", errorMessage(error));
  }
  if (path === currentPath) return;
  try {
    if (!(await canList(sessionId, path))) return notify("error", t("sftp.pathNotAccessible"));
  } catch {
    return notifyLoadFailure(path); // It may well be there.
  }
  if (getActiveSessionId() === sessionId && getCurrentPath(sessionId) === currentPath) await selectDir(path);
}

/** The first entries are proof enough; a huge directory is not read to its end for this. Fails when no answer came. */
function canList(sessionId: string, path: string): Promise<boolean> {
  const { sftp } = window.zyravik;
  const requestId = generateId();
  return new Promise((resolve, reject) => {
    const stop = () => {
      sftp.cancelListDirStream(sessionId, requestId);
      resolve(true);
    };
    sftp.listDirStream(sessionId, path, requestId, stop).then(
      ({ ok }) => resolve(ok),
      (error) => (kindOf(error) === "timeout" ? reject(error) : resolve(false)),
    );
  });
}
