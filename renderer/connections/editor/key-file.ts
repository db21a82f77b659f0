import { t } from "../../texts/index.ts";

/** What public keys begin with, and the label that those in blocks of text carry. */
const PUBLIC_KEY = /^(?:ssh-|ecdsa-sha2-|sk-)|BEGIN (?:\w+ )?PUBLIC KEY/;

/** PuTTY's own format since its version 0.75. Some keys in the one before can be used. */
const NEW_PUTTY_KEY = /^PuTTY-User-Key-File-[3-9]/;

/** Lets the user choose a private key file and reads it; none when he chooses nothing. */
export async function selectPrivateKeyText(): Promise<string | undefined> {
  const { selectFile, readTextFile } = window.zyravik.system;
  // Without a filter: most private keys have names without an extension, and pickers hide the folder that they lie in.
  const path = await selectFile({ title: t("connectionDialog.privateKeyFilter"), startFolder: ".ssh" });
  if (!path) return undefined;
  const text = await readTextFile(path);
  // Both files of a pair lie side by side and are easily confused.
  if (PUBLIC_KEY.test(text.trim())) throw new Error(t("connectionDialog.publicKeyFileError"));
  if (NEW_PUTTY_KEY.test(text.trim())) throw new Error(t("sshErrorHints.keyOfPutty"));
  return text;
}
