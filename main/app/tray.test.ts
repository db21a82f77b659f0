import assert from "node:assert/strict";
import { after, test } from "node:test";
import type { Desktop, TrayOptions } from "../../desktop/types.ts";
import { openStoredData } from "../../tests/support/stored-data.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const data = await openStoredData();
after(() => data.remove());
const { settingsStore } = await import("../store/stores.ts");
const { showTray } = await import("./tray.ts");

test("the tray has one icon, whose menu is in the user's language", async () => {
  const icons = new Set<TrayOptions>();
  const createTray = async (icon: TrayOptions) => {
    icons.add(icon);
    return { destroy: () => icons.delete(icon) };
  };
  const labels = () =>
    Array.from(icons, ({ items }) => items.map((item) => (item === "separator" ? "-" : item.label)).join());
  await showTray({ createTray } as unknown as Desktop, settingsStore);
  assert.deepEqual(labels(), ["显示窗口,新建连接,-,退出"]);
  await settingsStore.change((settings) => Object.assign(settings, { language: "en-US" }));
  await waitUntil(() => labels().join() === "Show Window,New Connection,-,Quit");
});
