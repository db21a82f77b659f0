import { FileText, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef } from "react";
import { placeAfterKey } from "../../kit/arrow-keys.ts";
import { Button } from "../../kit/button.tsx";
import type { Confirm } from "../../kit/question/confirm.ts";
import { WorkbenchButton, WorkbenchTabList } from "../../kit/workbench-controls.tsx";
import { useText } from "../../texts/index.ts";
import { closeAllFiles, closeFile } from "../close-file.ts";
import { useRemoteDocumentStore } from "../document-store.ts";
import type { RemoteDocument } from "../remote-document.ts";

const MIDDLE_BUTTON = 1;

interface EditorTabsProps {
  active: RemoteDocument;
  confirm: Confirm;
  onClickTab(): void;
}

export function EditorTabs({ active, confirm, onClickTab }: EditorTabsProps) {
  const t = useText();
  const { sessionId } = active;
  const documents = useRemoteDocumentStore((state) => state.documents).filter((it) => it.sessionId === sessionId);
  const activate = (id: string) => useRemoteDocumentStore.getState().setActiveDocument(sessionId, id);

  function moveByKey(event: KeyboardEvent<HTMLElement>): void {
    const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
    const place = placeAfterKey(event.key, tabs.indexOf(event.target as HTMLElement), tabs.length);
    if (place === undefined || event.altKey) return;
    event.preventDefault();
    tabs[place]?.focus();
    activate(documents[place]?.id ?? active.id);
  }

  return (
    <div className="editor-tabs">
      <WorkbenchTabList
        onKeyDown={moveByKey}
        onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
      >
        {documents.map((document) => (
          <EditorTab
            key={document.id}
            document={document}
            isActive={document.id === active.id}
            onActivate={() => {
              onClickTab();
              activate(document.id);
            }}
            onClose={() => void closeFile(document.id, confirm)}
          />
        ))}
      </WorkbenchTabList>
      {documents.length > 1 && (
        <WorkbenchButton tooltip={t("sftp.closeAllEditorTabs")} onClick={() => void closeAllFiles(sessionId, confirm)}>
          {t("sftp.allClose")}
        </WorkbenchButton>
      )}
    </div>
  );
}

interface EditorTabProps {
  document: RemoteDocument;
  isActive: boolean;
  onActivate(): void;
  onClose(): void;
}

function EditorTab({ document, isActive, onActivate, onClose }: EditorTabProps) {
  const t = useText();
  const tab = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (isActive) tab.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [isActive]);
  return (
    <div
      ref={tab}
      role="tab"
      className="editor-tab"
      aria-selected={isActive}
      tabIndex={isActive ? 0 : -1}
      title={document.remotePath}
      onClick={onActivate}
      onKeyDown={(event) => {
        if (event.key !== "Enter" || event.target !== event.currentTarget) return;
        event.preventDefault();
        onActivate();
      }}
      onMouseDown={(event) => {
        // The focus stays where the user is typing.
        event.preventDefault();
        if (event.button === MIDDLE_BUTTON) onClose();
      }}
    >
      <FileText aria-hidden="true" />
      <span className="editor-tab__name">{document.filename}</span>
      <span className="editor-tab__mark">{document.modified && "●"}</span>
      <Button
        size="compact"
        iconOnly
        icon={<X />}
        tabIndex={isActive ? 0 : -1}
        tooltip={t("sftp.closeEditorTab")}
        aria-label={t("sftp.closeEditorTab")}
        onClick={(event) => {
          event.stopPropagation();
          onClose();
        }}
      />
    </div>
  );
}
