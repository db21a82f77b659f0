/*
 * Renders the file manager for the session that `useActiveSessionId` reports, or a hint while
 * there is none. The session id passes down to the toolbar, the tree, the content and the menu.
 * The body is keyed by it, so a switch of session builds the tree and the content anew.
 */
import { memo, useLayoutEffect, useState } from "react";
import { ExtractDialogHost } from "../documents/extract/extract-dialog.tsx";
import { useActiveSessionId } from "../remote-fs/active-session.ts";
import { useText } from "../texts/index.ts";
import { FileContextMenu } from "./menu/file-context-menu.tsx";
import { FileOperationDialogs } from "./operations/dialogs/file-operation-dialogs.tsx";
import { PanelContent } from "./panel-content.tsx";
import { followSessionViews } from "./session-views.ts";
import { FileToolbar } from "./toolbar/file-toolbar.tsx";
import { DirectoryTree } from "./tree/directory-tree.tsx";
import "./sftp-panel.css";

/** The file manager: the remote files of the active tab's session. */
export const SftpPanel = memo(function SftpPanel() {
  const t = useText();
  const sessionId = useActiveSessionId();
  // Held above the keyed body, so the choice outlives a switch of session.
  const [wordWrap, setWordWrap] = useState(false);
  // Stands before the early return, because hooks must run in each render.
  useLayoutEffect(followSessionViews, []);
  if (!sessionId) return <p className="sftp-panel sftp-panel--idle">{t("sftp.connectToViewFiles")}</p>;
  return (
    <div className="sftp-panel">
      <FileToolbar sessionId={sessionId} />
      <div className="sftp-panel__body" key={sessionId}>
        <DirectoryTree sessionId={sessionId} />
        <PanelContent sessionId={sessionId} wordWrap={wordWrap} onWordWrapChange={setWordWrap} />
      </div>
      <FileContextMenu sessionId={sessionId} />
      <FileOperationDialogs />
      <ExtractDialogHost />
    </div>
  );
});
