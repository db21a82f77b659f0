import { memo, useLayoutEffect } from "react";
import { useActiveSessionId } from "../remote-fs/active-session.ts";
import { useText } from "../texts/index.ts";
import { FileList } from "./list/file-list.tsx";
import { FileContextMenu } from "./menu/file-context-menu.tsx";
import { FileOperationDialogs } from "./operations/dialogs/file-operation-dialogs.tsx";
import { followSessionViews } from "./session-views.ts";
import { FileToolbar } from "./toolbar/file-toolbar.tsx";
import { DirectoryTree } from "./tree/directory-tree.tsx";
import "./sftp-panel.css";

/** The file manager: the remote files of the active tab's session. */
export const SftpPanel = memo(function SftpPanel() {
  const t = useText();
  const sessionId = useActiveSessionId();
  useLayoutEffect(followSessionViews, []);
  if (!sessionId) return <p className="sftp-panel sftp-panel--idle">{t("sftp.connectToViewFiles")}</p>;
  return (
    <div className="sftp-panel">
      <FileToolbar sessionId={sessionId} />
      <div className="sftp-panel__body" key={sessionId}>
        <DirectoryTree sessionId={sessionId} />
        <div className="sftp-panel__content">
          <FileList sessionId={sessionId} />
        </div>
      </div>
      <FileContextMenu sessionId={sessionId} />
      <FileOperationDialogs />
    </div>
  );
});
