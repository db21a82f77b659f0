import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerHandle } from "../ipc/frame.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { connectionStore, encryptPassword, getCredentialVault, keyStore, settingsStore } from "./stores.ts";

/** Opens the vault, so that secrets get its form from now on, and answers what the pages ask of it. */
export function registerVaultIpcHandlers(): void {
  const vault = getCredentialVault();
  registerHandle(IPC_CHANNELS.SYSTEM_ENCRYPT_PASSWORD, (_event, text) => encryptPassword(text));
  registerHandle(IPC_CHANNELS.VAULT_STATUS, () => vault.status());
  registerHandle(IPC_CHANNELS.VAULT_OPEN_KEY_RING, () => vault.openKeyRing());
  registerHandle(IPC_CHANNELS.VAULT_SETUP_AUTO, async () => {
    await vault.setupAuto();
    await resealEverything();
  });
  registerHandle(IPC_CHANNELS.VAULT_SETUP, async (_event, password) => {
    await vault.setup(password);
    await resealEverything();
  });
  registerHandle(IPC_CHANNELS.VAULT_UNLOCK, async (_event, password) => {
    await vault.unlock(password);
    await resealEverything();
  });
  registerHandle(IPC_CHANNELS.VAULT_CHANGE_PASSWORD, (_event, current, next) => vault.changePassword(current, next));
  registerHandle(IPC_CHANNELS.VAULT_REPLACE_PASSWORD, (_event, next) => vault.replacePassword(next));
  registerHandle(IPC_CHANNELS.VAULT_LIST_DEVICES, () => vault.listDevices());
  registerHandle(IPC_CHANNELS.VAULT_REVOKE_DEVICE, (_event, id) => vault.revokeDevice(id));
  registerHandle(IPC_CHANNELS.VAULT_RESET_UNRECOVERABLE, async () => {
    await vault.resetAuto();
    await Promise.all([connectionStore.clearSecrets(), keyStore.clearSecrets(), settingsStore.clearSecrets()]);
  });
  registerHandle(IPC_CHANNELS.VAULT_EXPORT_BUNDLE, (_event, password) => vault.exportBundle(password));
  registerHandle(IPC_CHANNELS.VAULT_TRANSLATE_SECRETS, (_event, password, bundle, secrets) =>
    vault.translateSecrets(password, bundle, secrets),
  );
}

/**
 * Brings every stored secret under the vault's key; listing the connections does that for theirs. A file that cannot be
 * read or written keeps its secrets in the older form, which opens as well. It must not keep the user out of the vault.
 */
async function resealEverything(): Promise<void> {
  const passes = [connectionStore.getAll(), keyStore.migrateSecrets(), settingsStore.migrateSecrets()];
  for (const pass of await Promise.allSettled(passes)) {
    if (pass.status === "rejected") debugLog("vault", messageOf(pass.reason));
  }
}
