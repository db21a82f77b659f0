/*
 * Shows a text field for the name of a new group, with one button to confirm and one to cancel.
 * The typed name lives only in this component until Enter or the confirm button hands it to
 * `addGroup`; Escape and the cancel button both lead to `cancelNewGroup`.
 */
import { Check, X } from "lucide-react";
import { type KeyboardEvent, useRef, useState } from "react";
import { MAX_QUICK_COMMAND_NAME_LENGTH } from "../../bridge/limits.ts";
import { focusText, useBorrowedFocus } from "../kit/borrowed-focus.ts";
import { useImeCompositionGuard } from "../kit/composition.ts";
import { TextInput } from "../kit/text-input.tsx";
import { WorkbenchIconButton } from "../kit/workbench-controls.tsx";
import { useText } from "../texts/index.ts";
import { addGroup, cancelNewGroup } from "./edit-lists.ts";

export function NewGroupInput() {
  const t = useText();
  const [name, setName] = useState("");
  const field = useRef<HTMLInputElement>(null);
  useBorrowedFocus(field, focusText);
  const { isComposing, ...composition } = useImeCompositionGuard();
  // Spaces around the name are dropped here, so " Servers " is added as "Servers", and a name of
  // spaces alone reaches `addGroup` as an empty string.
  const add = () => addGroup(name.trim());

  function finishByKey(event: KeyboardEvent): void {
    const action = { Enter: add, Escape: cancelNewGroup }[event.key];
    // Other keys keep their normal effect in the field. During an input method composition, Enter
    // and Escape belong to the composition and must not finish the group.
    if (!action || isComposing(event)) return;
    event.preventDefault();
    action();
  }

  return (
    <div className="quick-commands__new-group">
      <TextInput
        {...composition}
        ref={field}
        density="compact"
        className="quick-commands__name"
        aria-label={t("quickCmd.groupName")}
        placeholder={t("quickCmd.groupName")}
        maxLength={MAX_QUICK_COMMAND_NAME_LENGTH}
        value={name}
        onChange={(event) => setName(event.target.value)}
        onKeyDown={finishByKey}
      />
      <WorkbenchIconButton
        icon={<Check aria-hidden="true" />}
        aria-label={t("quickCmd.confirm")}
        tooltip={t("quickCmd.confirm")}
        onClick={add}
      />
      <WorkbenchIconButton
        icon={<X aria-hidden="true" />}
        aria-label={t("quickCmd.cancel")}
        tooltip={t("quickCmd.cancel")}
        onClick={cancelNewGroup}
      />
    </div>
  );
}
