import { notify } from "../../state/notify.ts";
import { t } from "../../texts/index.ts";

/** Whether an entry can have the name that was typed. The user is told of one that it cannot have. */
export function acceptTypedName(typed: string): boolean {
  const name = typed.trim();
  const isImpossible = [".", ".."].includes(name) || name.includes("/") || name.includes("\0");
  if (isImpossible) notify("warning", t("sftp.impossibleName", { name }));
  return name !== "" && !isImpossible;
}

/** A text field drops line breaks, which a remote name may hold; that is no change by the user. */
export const isUnedited = (typed: string, original: string): boolean => typed === original.replace(/[\r\n]/g, "");
