/*
 * Hosts the settings pages around one shared draft. The outer component opens the draft and only
 * then mounts the frame, so the pages find it in place. The frame picks the tab, passes each page
 * the same confirm function and guards the ways out: closing the dialog, leaving the window and
 * moving to the backup tab first settle a changed draft. The vault state of the security page
 * stands apart from the draft; it is dropped on unmount and only makes the dialog busy during a
 * password change.
 */
import { type ComponentType, useEffect, useLayoutEffect, useState } from "react";
import { BackupRestorePanel } from "../backup/backup-restore-panel.tsx";
import { Button } from "../kit/button.tsx";
import { DialogSectionNav } from "../kit/dialog/dialog-section-nav.tsx";
import { DialogShell } from "../kit/dialog/dialog-shell.tsx";
import type { Confirm } from "../kit/question/confirm.ts";
import { useConfirm } from "../kit/question/use-confirm.tsx";
import { useAppStore } from "../state/app-store.ts";
import { onClosing } from "../state/before-leaving.ts";
import { keptDraft, useKeptDraft } from "../state/dialog-drafts.ts";
import type { DialogProps } from "../state/open-dialog.ts";
import { type PlainTextKey, useText } from "../texts/index.ts";
import { isDirty, openDraft, useDraftStore } from "./draft-store.ts";
import { GeneralPage } from "./pages/general-page.tsx";
import { ProxyPage } from "./pages/proxy-page.tsx";
import { SftpPage } from "./pages/sftp-page.tsx";
import { resetShortcuts, ShortcutsPage } from "./pages/shortcuts-page.tsx";
import { SshPage } from "./pages/ssh-page.tsx";
import { TerminalPage } from "./pages/terminal-page.tsx";
import { saveDraft } from "./save-draft.ts";
import { SecurityPage } from "./security/security-page.tsx";
import { forgetVaultState, useVaultStore } from "./security/vault-store.ts";
import { BEFORE_BACKUP, BEFORE_CLOSING, settleDraft } from "./unsaved-changes.ts";
import "./settings-dialog.css";

/**
 * The order of the keys is the order of the tabs. With satisfies each entry is checked while the
 * exact keys are kept, which SettingsTab is derived from.
 */
const SETTINGS_TABS = {
  general: { label: "settings.general", Page: GeneralPage },
  terminal: { label: "settings.terminal", Page: TerminalPage },
  ssh: { label: "settings.ssh", Page: SshPage },
  sftp: { label: "settings.sftp", Page: SftpPage },
  proxy: { label: "settings.proxy", Page: ProxyPage },
  security: { label: "settingsLabels.security", Page: SecurityPage },
  shortcuts: { label: "settings.shortcuts", Page: ShortcutsPage },
  backup: { label: "settings.backup", Page: BackupRestorePanel },
} satisfies Record<string, { label: PlainTextKey; Page: ComponentType<{ confirm: Confirm }> }>;

type SettingsTab = keyof typeof SETTINGS_TABS;
const TAB_KEYS = Object.keys(SETTINGS_TABS) as SettingsTab[];

/** Edits a draft of the settings, which the window shows at once and which is stored only when it is saved. */
export function SettingsDialog({ initialTab = "general", onClose }: DialogProps & { initialTab?: SettingsTab }) {
  // Reduced to a boolean so that the effect below does not run again when a save replaces the
  // settings object, which would close and reopen the draft.
  const hasSettings = useAppStore((state) => state.settings !== null);
  const [isOpen, setOpen] = useState(false);
  // A layout effect runs before the browser paints, so the empty first render is not seen. What
  // openDraft returns becomes the cleanup.
  useLayoutEffect(() => {
    if (!hasSettings) return;
    setOpen(true);
    return openDraft();
  }, [hasSettings]);
  // The effect does nothing on mount; it returns the function as its cleanup, so typed passwords
  // do not outlive the dialog.
  useLayoutEffect(() => forgetVaultState, []);
  return isOpen && <SettingsFrame initialTab={initialTab} onClose={onClose} />;
}

export const TerminalSettingsDialog = (props: DialogProps) => <SettingsDialog {...props} initialTab="terminal" />;

/** Where the user was when the page crashed. */
function interruptedTab(): SettingsTab | undefined {
  // A kept color scheme comes first, since it is edited on the terminal tab, whatever tab the kept
  // settings name.
  if (keptDraft("edited-color-scheme")) return "terminal";
  return keptDraft<{ tab: SettingsTab }>("settings")?.tab;
}

function SettingsFrame({ initialTab, onClose }: DialogProps & { initialTab: SettingsTab }) {
  const t = useText();
  const { confirm, dialog: question } = useConfirm();
  const [tab, setTab] = useState(() => interruptedTab() ?? initialTab);
  const edited = useDraftStore();
  const { draft, baseline, isSaving } = edited;
  const hasChanges = isDirty(edited);
  // Kept only while there are changes; going back to the baseline passes undefined, so no draft is
  // kept then.
  useKeptDraft("settings", hasChanges ? { draft, baseline, tab } : undefined);
  const isBusy = useVaultStore((state) => state.isChangingPassword) || isSaving;
  const { label, Page } = SETTINGS_TABS[tab];

  // Reads the store at the moment of closing and not the values of a render, so it need not
  // register again on every edit. It lets the window go if the draft is clean, or once it has been
  // saved or discarded.
  useEffect(
    () => onClosing(async () => !isDirty(useDraftStore.getState()) || settleDraft(confirm, BEFORE_CLOSING)),
    [confirm],
  );

  // Another dialog may have taken this one's place during a save.
  const close = () => useAppStore.getState().isPreviewingSettings && onClose();

  const handleClose = async () => {
    if (isBusy) return;
    // Without changes the dialog closes in the same step, because a caller may open another dialog right after it.
    if (!hasChanges || (await settleDraft(confirm, BEFORE_CLOSING))) close();
  };
  // A save that does not succeed leaves the dialog open with the draft intact.
  const handleSave = async () => {
    if (await saveDraft()) close();
  };
  // Only the backup tab demands a settled draft; between the others the changes simply stay. If
  // the user keeps editing, the tab does not change.
  const handleTabChange = async (next: SettingsTab) => {
    if (next !== "backup" || !hasChanges || (await settleDraft(confirm, BEFORE_BACKUP))) setTab(next);
  };

  // The key on the panel remounts it with each tab, so local state of a page does not carry over.
  // The panel's ids must match the idPrefix and panelId given to the navigation, or the tabs lose
  // their link to it.
  return (
    <DialogShell
      className="settings-dialog"
      title={t("settings.title")}
      onClose={handleClose}
      closeDisabled={isBusy}
      sectionNav={
        <DialogSectionNav
          items={TAB_KEYS.map((key) => ({ key, label: t(SETTINGS_TABS[key].label) }))}
          activeKey={tab}
          idPrefix="settings"
          panelId="settings-panel"
          label={t("settingsExt.categoryLabel")}
          onChange={handleTabChange}
        />
      }
      footer={
        <>
          {tab === "shortcuts" && hasChanges && (
            <Button className="is-start" disabled={isBusy} onClick={resetShortcuts}>
              {t("settingsExt.resetShortcuts")}
            </Button>
          )}
          <Button variant="secondary" disabled={isBusy} onClick={handleClose}>
            {t(hasChanges ? "settings.cancel" : "settings.close")}
          </Button>
          {hasChanges && (
            <Button variant="primary" loading={isSaving} disabled={isBusy} onClick={handleSave}>
              {t("settings.save")}
            </Button>
          )}
        </>
      }
      rootAccessory={question}
    >
      <div key={tab} id="settings-panel" role="tabpanel" aria-labelledby={`settings-tab-${tab}`}>
        <h3 className="settings-dialog__heading">{t(label)}</h3>
        <Page confirm={confirm} />
      </div>
    </DialogShell>
  );
}
