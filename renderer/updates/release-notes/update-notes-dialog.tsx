/*
 * Shows the pending release notes in a dialog for as long as the store holds them. Closing sets
 * the store to null, which makes PendingReleaseNotes render nothing, so the store alone decides
 * whether the dialog is open.
 */
import { Button } from "../../kit/button.tsx";
import { DialogShell } from "../../kit/dialog/dialog-shell.tsx";
import { FormSection } from "../../kit/field.tsx";
import { useText } from "../../texts/index.ts";
import { ChangeList } from "../change-list.tsx";
import { usePendingNotes } from "./pending-notes.ts";
import type { VersionNote } from "./version-notes.ts";
import "./update-notes-dialog.css";

/** Drawn beside the large dialogs, so that it takes the place of none. */
export function PendingReleaseNotes() {
  const pending = usePendingNotes();
  // The fields of the stored object have the names of the dialog's props, so it can be spread as
  // it is.
  return pending && <UpdateNotesDialog {...pending} onClose={() => usePendingNotes.setState(null)} />;
}

interface UpdateNotesDialogProps {
  notes: VersionNote[];
  currentVersion: string;
  onClose(): void;
}

function UpdateNotesDialog({ notes, currentVersion, onClose }: UpdateNotesDialogProps) {
  const t = useText();
  // An empty version is filtered out, so that the title does not end in a separator.
  const title = [t("updateNotes.title"), currentVersion].filter(Boolean).join(" · ");
  const footer = (
    <Button variant="primary" onClick={onClose}>
      {t("updateNotes.gotIt")}
    </Button>
  );
  return (
    <DialogShell isUnasked className="update-notes" title={title} footer={footer} onClose={onClose}>
      {notes.length === 0 && <p>{t("updateNotes.empty")}</p>}
      {notes.map(({ version, items }) => (
        <FormSection key={version} title={version}>
          <ChangeList items={items} />
        </FormSection>
      ))}
    </DialogShell>
  );
}
