import { type KeyboardEvent, useRef, useState } from "react";
import { useImeCompositionGuard } from "../kit/composition.ts";
import { TextInput } from "../kit/text-input.tsx";
import { useText } from "../texts/index.ts";
import { cancelRename, focusSoon, MAX_NAME_LENGTH, submitRename } from "./edit-lists.ts";
import type { PanelItem } from "./quick-command-store.ts";

/** Stands in the place of the command or group that is being renamed. */
export function RenameInput({ item, name }: { item: PanelItem; name: string }) {
  const t = useText();
  const [text, setText] = useState(name);
  const { isComposing, ...composition } = useImeCompositionGuard();
  const isDone = useRef(false);
  const cameFrom = useRef<Element | null>(null);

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
    // If the menu had returned the focus to another element before the field took it, that element gets it back.
    // Otherwise the renamed item does.
    if (cameFrom.current) (cameFrom.current as HTMLElement).focus();
    else focusSoon(`[data-quick-command-item="${CSS.escape(item.id)}"]`);
  }

  return (
    <TextInput
      {...composition}
      autoFocus
      density={item.type === "group" ? "compact" : "default"}
      className="quick-commands__name"
      aria-label={t("quickCmd.rename")}
      maxLength={MAX_NAME_LENGTH}
      value={text}
      onFocus={(event) => {
        cameFrom.current = event.relatedTarget;
        event.target.select();
      }}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={finishByKey}
      onBlur={() => finish(true)}
    />
  );
}
