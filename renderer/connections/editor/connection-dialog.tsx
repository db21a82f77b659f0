import { type KeyboardEvent, useEffect, useState } from "react";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { Banner } from "../../kit/banner.tsx";
import { Button } from "../../kit/button.tsx";
import { DialogSectionNav } from "../../kit/dialog/dialog-section-nav.tsx";
import { DialogShell } from "../../kit/dialog/dialog-shell.tsx";
import { useQuestion } from "../../kit/question/use-question.ts";
import { useAppStore } from "../../state/app-store.ts";
import { onClosing } from "../../state/before-leaving.ts";
import { keptDraft, useKeptDraft } from "../../state/dialog-drafts.ts";
import { type PlainTextKey, useText } from "../../texts/index.ts";
import { AdvancedSection } from "./advanced-section.tsx";
import { BasicSection } from "./basic-section.tsx";
import { createEditorStore, EditorContext, useEditor } from "./editor-store.ts";
import { RdpSection } from "./rdp-section.tsx";
import { TunnelsSection } from "./tunnels-section.tsx";
import { type UnsavedAnswer, UnsavedPrompt } from "./unsaved-prompt.tsx";
import { useSubmission } from "./use-submission.ts";
import type { EditorSection } from "./validate-connection.ts";
import "./connection-dialog.css";

export interface ConnectionDialogProps {
  onClose(): void;
  /** The connection to edit, unless the app store names one. */
  editConfig?: ConnectionConfig;
  /** The tab that a new session takes over; otherwise the one in front, if it is empty. */
  targetTabId?: string;
  /** Where a new connection goes. */
  defaultFolderId?: string;
  /** The connection after which a new one goes. */
  defaultAnchorId?: string;
  /** Called before the dialog closes to connect. */
  onConnected?(): void;
}

/** Makes or changes one saved connection. */
export function ConnectionDialog(props: ConnectionDialogProps) {
  const [editor] = useState(() => {
    const created = createEditorStore(useAppStore.getState().editConnection ?? props.editConfig, props.defaultFolderId);
    created.setState(keptDraft("connection") ?? {});
    return created;
  });
  return (
    <EditorContext value={editor}>
      <Editor {...props} />
    </EditorContext>
  );
}

const SECTIONS = {
  ssh: [
    { key: "basic", label: "connectionDialog.basicInfo" },
    { key: "advanced", label: "connectionDialog.advancedOptions" },
    { key: "tunnels", label: "connectionDialog.tunnel" },
  ],
  rdp: [
    { key: "basic", label: "connectionDialog.basicInfo" },
    { key: "advanced", label: "connectionDialog.displayResources" },
  ],
} as const satisfies Record<ConnectionConfig["type"], { key: EditorSection; label: PlainTextKey }[]>;

function Editor(props: ConnectionDialogProps) {
  const { onClose } = props;
  const t = useText();
  const { config, portInput, numberDrafts, stored, section, isDirty } = useEditor();
  const { running, save, connect } = useSubmission(props);
  const { ask, answer, pending } = useQuestion<null, UnsavedAnswer>("cancel");
  const heading = SECTIONS[config.type].find(({ key }) => key === section)?.label;

  // The list of sections would take the focus otherwise.
  useEffect(() => document.getElementById("connection-name")?.focus(), []);

  /** Closes the form after asking about changes. Returns whether they were saved or given up. */
  const settle = async () => {
    const chosen = await ask(null);
    if (chosen === "save") return save();
    if (chosen === "discard") onClose();
    return chosen === "discard";
  };
  useEffect(() => onClosing(async () => !isDirty() || settle()));
  useKeptDraft("connection", isDirty() ? { config, portInput, numberDrafts, section } : undefined);

  const requestClose = () => {
    if (running) return;
    if (isDirty()) void settle();
    else onClose();
  };

  const handleKey = (event: KeyboardEvent<HTMLFormElement>) => {
    // Questions asked from here are no part of the form.
    const isInForm = event.currentTarget.contains(event.target as Node);
    if (!isInForm || !(event.ctrlKey || event.metaKey)) return;
    const isClosing = event.key.toLowerCase() === "w";
    if (!isClosing && event.key !== "Enter") return;
    event.preventDefault();
    event.stopPropagation();
    if (isClosing) requestClose();
    else void connect();
  };

  return (
    <DialogShell
      className="connection-dialog"
      title={stored ? `${t("connectionDialog.editConnection")} - ${config.name}` : t("connectionDialog.newConnection")}
      onClose={requestClose}
      closeDisabled={running !== undefined}
      sectionNav={<Sections />}
      formProps={{
        noValidate: true,
        autoComplete: "off",
        onSubmit: (event) => {
          event.preventDefault();
          void connect();
        },
        onKeyDown: handleKey,
      }}
      footer={
        <>
          <Button className="is-start" disabled={running !== undefined} onClick={requestClose}>
            {t("connectionDialog.cancel")}
          </Button>
          <Button variant="secondary" loading={running === "save"} disabled={running !== undefined} onClick={save}>
            {t("connectionDialog.save")}
          </Button>
          <Button variant="primary" type="submit" loading={running === "connect"} disabled={running !== undefined}>
            {t("connectionDialog.saveAndConnect")}
          </Button>
        </>
      }
      rootAccessory={pending && <UnsavedPrompt onAnswer={answer} />}
    >
      <div id={`connection-panel-${section}`} role="tabpanel" aria-labelledby={`connection-tab-${section}`}>
        <h3 className="dialog-section-heading">{heading && t(heading)}</h3>
        <Banners />
        {section === "basic" && <BasicSection />}
        {section === "advanced" && (config.type === "rdp" ? <RdpSection /> : <AdvancedSection />)}
        {section === "tunnels" && <TunnelsSection />}
      </div>
    </DialogShell>
  );
}

function Sections() {
  const t = useText();
  const { config, section, problems, showSection } = useEditor();
  const isInvalid = (key: EditorSection) => Object.values(problems).some((problem) => problem.section === key);
  return (
    <DialogSectionNav<EditorSection>
      items={SECTIONS[config.type].map(({ key, label }) => ({ key, label: t(label), invalid: isInvalid(key) }))}
      activeKey={section}
      idPrefix="connection"
      label={t("connectionDialog.connectionSettings")}
      onChange={showSection}
    />
  );
}

/** What concerns the form as a whole. */
function Banners() {
  const { submitError, advancedError, duplicateWarning } = useEditor();
  return (
    <>
      {[submitError, advancedError].map(
        (message) =>
          message && (
            <Banner key={message} tone="error">
              {message}
            </Banner>
          ),
      )}
      {duplicateWarning && <Banner tone="warning">{duplicateWarning}</Banner>}
    </>
  );
}
