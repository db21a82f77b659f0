/*
 * Puts the paths or the bare names of entries on the clipboard as text, one per line, and tells
 * the user how it went.
 */
import { readableNames } from "../../../bridge/remote-names.ts";
import { basename } from "../../remote-fs/paths.ts";
import { copyText } from "../../state/copy-text.ts";
import { notify, notifyFailure } from "../../state/notify.ts";
import { type PlainTextKey, t } from "../../texts/index.ts";

export const copyPathsAsText = (paths: readonly string[]): Promise<void> =>
  copyLines(paths, "sftp.pathCopied", "sftp.copyPathFailed");

export const copyNamesAsText = (paths: readonly string[]): Promise<void> =>
  copyLines(paths.map(basename), "sftp.filenameCopied", "sftp.copyNameFailed");

async function copyLines(lines: readonly string[], successText: PlainTextKey, failureText: PlainTextKey) {
  try {
    await copyText(readableNames(lines.join("\n")));
    notify("success", t(successText));
  } catch (error) {
    // The error ends here, so callers can drop the promise, as the context menu does.
    notifyFailure(failureText, error);
  }
}
