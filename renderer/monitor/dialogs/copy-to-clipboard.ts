import { copyText } from "../../state/copy-text.ts";
import { notify } from "../../state/notify.ts";

export function copyToClipboard(text: string, notices: { copied: string; failed: string }): void {
  copyText(text).then(
    () => notify("success", notices.copied),
    () => notify("error", notices.failed),
  );
}
