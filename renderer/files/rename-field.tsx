import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { readableNames } from "../../bridge/remote-names.ts";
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
    commands.submitRename(entry.path, name);
  };
  return (
    <NameField
      name={readableNames(entry.name)}
      placeholder={t("dataTableA11y.renameFile", { name: entry.name })}
      mayBeEmpty
      onSubmit={submit}
      onCancel={cancelRename}
    />
  );
}

/** Clicks and keys in the field are not meant for the row around it. */
export const isInTextField = (event: { target: EventTarget }): boolean =>
  (event.target as Element).closest('input, textarea, select, [contenteditable="true"]') !== null;
