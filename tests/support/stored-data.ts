import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { fakeSecureStorage } from "./secure-storage.ts";

/**
 * The core's stores behind their channels, with a data directory of their own. A process has one of them, made before
 * anything else of the core is loaded; every page that is opened afterwards reaches it.
 */
export async function openStoredData(directory = mkdtempSync(path.join(tmpdir(), "zyravik-stores-"))) {
  process.env.ZYRAVIK_DEV_STORE_DIR = directory;
  const { USER_DATA_DIR } = await import("../../main/utils/places.ts");
  if (USER_DATA_DIR !== path.resolve(directory)) {
    throw new Error(
      `The core would write into ${USER_DATA_DIR}: something of main/ was loaded before openStoredData. Import it afterwards, with "await import(…)".`,
    );
  }
  const stores = await import("../../main/store/stores.ts");
  const { registerStoreIpcHandlers } = await import("../../main/store/store-handlers.ts");
  const { registerVaultIpcHandlers } = await import("../../main/store/vault-handlers.ts");
  const { registerKeystoreIpcHandlers } = await import("../../main/store/keystore-handlers.ts");
  const { openBridgedPage } = await import("./bridged-page.ts");

  const secureStorage = fakeSecureStorage();
  const trashed: string[] = [];
  stores.provideStoreServices({
    secureStorage,
    async trashItem(file) {
      trashed.push(file);
      rmSync(file, { recursive: true });
    },
  });
  const fileNamed = (name: string) => path.join(directory, name);
  return {
    directory,
    secureStorage,
    trashed,
    stores,
    openBridgedPage,
    /** The vault opens at this moment, as it does at the application's start. */
    registerHandlers() {
      registerStoreIpcHandlers();
      registerVaultIpcHandlers();
      registerKeystoreIpcHandlers();
    },
    readText: (name: string) => readFileSync(fileNamed(name), "utf8"),
    readJson: (name: string) => JSON.parse(readFileSync(fileNamed(name), "utf8")),
    writeJson: (name: string, value: unknown) => writeFileSync(fileNamed(name), JSON.stringify(value)),
    remove: () => rmSync(directory, { recursive: true, force: true, maxRetries: 5 }),
  };
}
