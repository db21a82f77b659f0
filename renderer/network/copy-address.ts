import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { t } from "../texts/index.ts";

const COPIED = { pingMonitor: "pingMonitor.addressCopied", ipDetail: "ipDetail.ipCopied" } as const;

/** Says how it went in the words of the dialog that asks. */
export async function copyAddress(address: string, dialog: keyof typeof COPIED): Promise<void> {
  try {
    await window.zyravik.system.clipboardWrite(address);
    notify("success", t(COPIED[dialog]));
  } catch (error) {
    notify("error", t(`${dialog}.copyFailed`, { message: errorMessage(error) || t(`${dialog}.cannotWriteClipboard`) }));
  }
}
