import type { WorkAction } from "../../../bridge/records/server-work.ts";
import { getCurrentPath } from "../../remote-fs/active-session.ts";
import { joinSftpPath } from "../../remote-fs/paths.ts";
import { doWork } from "../../state/server-work.ts";
import { t } from "../../texts/index.ts";
import { acceptTypedName } from "./names.ts";
import { ask } from "./questions.ts";
import { rememberPlace } from "./show-changes.ts";

export const createFolder = (sessionId: string): Promise<void> =>
  create(sessionId, { kind: "create-folder" }, t("sftp.inputFolderName"));

export const createFile = (sessionId: string): Promise<void> =>
  create(sessionId, { kind: "create-file" }, t("sftp.inputFileName"));

async function create(sessionId: string, action: WorkAction, label: string): Promise<void> {
  const directory = getCurrentPath(sessionId);
  const name = await ask.prompt(label);
  if (!name || !acceptTypedName(name)) return;
  const path = joinSftpPath(directory, name.trim());
  const goTo = rememberPlace(sessionId);
  const result = await doWork(sessionId, action, [path]);
  if (result?.succeeded.length) goTo(path);
}
