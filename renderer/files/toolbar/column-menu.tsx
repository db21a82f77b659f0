/*
 * Shows a button and, while open, one checkbox per column. Whether the menu is drawn follows from
 * its own open state and from the editor and preview stores; the checkboxes read and write the
 * column visibility in the sftp store, where a change replaces the whole record. The name column
 * cannot be switched off.
 */
import { Columns3 } from "lucide-react";
import { useState } from "react";
import { useHasActiveDocument } from "../../documents/document-store.ts";
import { usePreviewStore } from "../../documents/preview/preview-store.ts";
import { Button } from "../../kit/button.tsx";
import { Checkbox } from "../../kit/checkbox.tsx";
import { COLUMNS } from "../../state/file-columns.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { useText } from "../../texts/index.ts";
import { LABEL_KEYS } from "../list/table-header.tsx";

/**
 * Chooses the table's columns. It stays open, so that each change can be seen, until its button is pressed again, but
 * gives way to an editor or a preview: it would cover their buttons.
 */
export function ColumnMenu({ isShown }: { isShown: boolean }) {
  const t = useText();
  const [isOpen, setOpen] = useState(false);
  const visibility = useSftpStore((state) => state.columnVisibility);
  const showsEditor = useHasActiveDocument();
  // Selects a boolean, so replacing one preview with another draws nothing again.
  const showsPreview = usePreviewStore((state) => state.preview !== null);
  const isTableCovered = showsEditor || showsPreview;
  // Derived instead of resetting `isOpen`, so an open menu comes back once the editor or preview
  // is gone.
  const isMenuShown = isOpen && !isTableCovered;
  // The component stays mounted when hidden, which keeps `isOpen` for the return to the list.
  if (!isShown) return null;
  return (
    <>
      <Button
        iconOnly
        icon={<Columns3 />}
        className="column-menu__button"
        tooltip={t("sftp.columnSettings")}
        selected={isMenuShown}
        disabled={isTableCovered}
        aria-expanded={isMenuShown}
        onClick={() => setOpen(!isOpen)}
      />
      {isMenuShown && (
        <fieldset className="ui-context-menu column-menu">
          <legend>{t("sftp.showColumns")}</legend>
          {COLUMNS.map((column) => (
            <Checkbox
              key={column}
              label={t(LABEL_KEYS[column])}
              checked={visibility[column]}
              disabled={column === "name"}
              onChange={(isVisible) =>
                useSftpStore.getState().setColumnVisibility({ ...visibility, [column]: isVisible })
              }
            />
          ))}
        </fieldset>
      )}
    </>
  );
}
