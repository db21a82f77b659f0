import { after } from "node:test";
import "./page-globals.ts";
import { openStoredData } from "./stored-data.ts";

/** The page's modules of this process against the core's real stores. Import it before them. */
export const storedData = await openStoredData();
after(storedData.remove);
storedData.registerHandlers();

/** Another window of the same application. */
export const otherPage = storedData.openBridgedPage().zyravik;

const own = storedData.openBridgedPage().zyravik;
const { store, vault, keystore } = own;
const system = { ...window.zyravik.system, encryptPassword: own.system.encryptPassword };
const zyravik = { ...window.zyravik, store, vault, keystore, system };
Object.assign(globalThis, { window: Object.create(globalThis, { zyravik: { value: zyravik } }) });
await vault.setupAuto();

const { useAppStore } = await import("../../renderer/state/app-store.ts");
/** The text of the newest notice, which may wait until there is room for it. */
export function lastNotice(): string {
  const { notifications, waitingNotifications } = useAppStore.getState();
  return [...notifications, ...waitingNotifications].at(-1)?.message ?? "";
}
