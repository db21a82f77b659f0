import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { NameField } from "../kit/name-field.tsx";
import { useText } from "../texts/index.ts";
import { commands } from "./commands.ts";
import { usePanelStore } from "./panel-store.ts";

const cancelRename = (): void => usePanelStore.setState({ inlineRename: null });

/** Stands in place of an entry's name while the user types a new one. */
export function RenameField({ entry }: { entry: RemoteFileEntry }) {
  const t = useText();
  const submit = (name: string) => {
    // The field also goes when another session is shown, where the same path is another file.
    if (usePanelStore.getState().inlineRename?.path !== entry.path) return;
    cancelRename();
    if (!isUnedited(name, entry.name)) commands.submitRename(entry.path, name);
  };
  return (
    <NameField
      name={entry.name}
      placeholder={t("dataTableA11y.renameFile", { name: entry.name })}
      mayBeEmpty
      onSubmit={submit}
      onCancel={cancelRename}
    />
  );
}

/** A text field drops line breaks, which a remote name may hold; that is no change by the user. */
export const isUnedited = (typed: string, original: string): boolean => typed === original.replace(/[\r\n]/g, "");

/** Clicks and keys in the field are not meant for the row around it. */
export const isInTextField = (event: { target: EventTarget }): boolean =>
  (event.target as Element).closest('input, textarea, select, [contenteditable="true"]') !== null;
