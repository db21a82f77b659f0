import { useEffect } from "react";
import { onClosing } from "../../state/before-leaving.ts";
import { useKeptDraft } from "../../state/dialog-drafts.ts";
import { useText } from "../../texts/index.ts";
import { useConfirm } from "./use-confirm.tsx";

/**
 * Guards the user's entries in a dialog. Once they have changed, a stray Escape or a click beside the dialog asks
 * before it drops them, and so does closing the window. The component draws `question` in its own output, and
 * begins with `keptDraft(name)`, which after a crash is the last `draft`.
 */
export function useGuardedClose(hasChanges: boolean, close: () => void, name: string, draft: object) {
  const t = useText();
  const { confirm, dialog: question } = useConfirm();
  const settle = async () => {
    const texts = { message: t("confirm.discardEntries"), confirmText: t("confirm.discard") };
    const isGivenUp = await confirm({ ...texts, danger: true });
    if (isGivenUp) close();
    return isGivenUp;
  };
  useKeptDraft(name, hasChanges ? draft : undefined);
  useEffect(() => onClosing(async () => !hasChanges || settle()));
  return { requestClose: () => (hasChanges ? void settle() : close()), question };
}
