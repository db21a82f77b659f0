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

/** A dot at the start of a name begins no extension. */
function splitExtension(name: string): [base: string, extension: string] {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
}

/** "a_copy.txt", then "a_copy2.txt", and so on. */
export function makeCopyName(name: string, attempt: number, suffix = "_copy"): string {
  const [base, extension] = splitExtension(name);
  return `${base}${suffix}${attempt === 0 ? "" : attempt + 1}${extension}`;
}

export const makeDupName = (name: string, attempt: number): string =>
  makeCopyName(name, attempt, t("sftp.duplicateSuffix"));

/** "a.txt.tar.gz", then "a_1.tar.gz", and so on. */
export const makeArchiveName = (name: string, attempt: number): string =>
  attempt === 0 ? `${name}.tar.gz` : `${splitExtension(name)[0]}_${attempt}.tar.gz`;
