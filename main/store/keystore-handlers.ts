/*
 * Connects the keystore's IPC channels to `keyStore`: the handlers drop the event, pass the page's
 * arguments on unchanged and return what the store returns. Nothing is registered until the
 * exported function is called.
 */
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerHandle } from "../ipc/frame.ts";
import { keyStore } from "./stores.ts";

export function registerKeystoreIpcHandlers(): void {
  registerHandle(IPC_CHANNELS.KEYSTORE_LIST, () => keyStore.list());
  registerHandle(IPC_CHANNELS.KEYSTORE_LIST_FOR_BACKUP, () => keyStore.listWithSecrets());
  registerHandle(IPC_CHANNELS.KEYSTORE_SAVE, (_event, record) => keyStore.save(record));
  registerHandle(IPC_CHANNELS.KEYSTORE_DELETE, (_event, id) => keyStore.delete(id));
  registerHandle(IPC_CHANNELS.KEYSTORE_GENERATE, (_event, name, type, bits, passphrase) =>
    keyStore.generate(name, type, bits, passphrase),
  );
}
