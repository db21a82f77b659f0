import { type KeyboardEvent, useRef, useState } from "react";
import { MAX_QUICK_COMMAND_NAME_LENGTH } from "../../bridge/limits.ts";
import { focusText, useBorrowedFocus } from "../kit/borrowed-focus.ts";
import { useImeCompositionGuard } from "../kit/composition.ts";
import { TextInput } from "../kit/text-input.tsx";
import { useText } from "../texts/index.ts";
import { cancelRename, focusIfLost, submitRename } from "./edit-lists.ts";
import type { PanelItem } from "./quick-command-store.ts";

/** Stands in the place of the command or group that is being renamed. */
export function RenameInput({ item, name }: { item: PanelItem; name: string }) {
  const t = useText();
  const [text, setText] = useState(name);
  const { isComposing, ...composition } = useImeCompositionGuard();
  const isDone = useRef(false);
  const field = useRef<HTMLInputElement>(null);
  useBorrowedFocus(field, focusText);

  function finish(isAccepted: boolean): void {
    // Removing the field also causes a blur event.
    if (isDone.current) return;
    isDone.current = true;
    if (isAccepted) submitRename(item, text.trim());
    else cancelRename();
  }

  function finishByKey(event: KeyboardEvent): void {
    if ((event.key !== "Enter" && event.key !== "Escape") || isComposing(event)) return;
    event.preventDefault();
    finish(event.key === "Enter");
    focusIfLost(`[data-quick-command-item="${CSS.escape(item.id)}"]`);
  }

  return (
    <TextInput
      {...composition}
      ref={field}
      density={item.type === "group" ? "compact" : "default"}
      className="quick-commands__name"
      aria-label={t("quickCmd.rename")}
      maxLength={MAX_QUICK_COMMAND_NAME_LENGTH}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={finishByKey}
      onBlur={() => finish(true)}
    />
  );
}
