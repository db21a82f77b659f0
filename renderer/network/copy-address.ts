import { copyText } from "../state/copy-text.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { t } from "../texts/index.ts";

/** The text of success for each place, and the namespace of its texts of failure. */
const NOTICES = {
  monitor: ["monitor.ipCopied", "ipDetail"],
  ipDetail: ["ipDetail.ipCopied", "ipDetail"],
  pingMonitor: ["pingMonitor.addressCopied", "pingMonitor"],
} as const;

/** Copies an address, and notifies the user with the texts of the place where he asked. */
export async function copyAddress(address: string, place: keyof typeof NOTICES): Promise<void> {
  const [copied, texts] = NOTICES[place];
  try {
    await copyText(address);
    notify("success", t(copied));
  } catch (error) {
    notify("error", t(`${texts}.copyFailed`, { message: errorMessage(error) || t(`${texts}.cannotWriteClipboard`) }));
  }
}
