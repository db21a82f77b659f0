import type { TestContext } from "node:test";
import type { Page } from "playwright-core";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import { startApplication } from "./browser.ts";
import { waitUntil } from "./wait.ts";

type SettingsChanges = Partial<Pick<AppSettings, "theme">> & { sftp?: Partial<AppSettings["sftp"]> };

/** The whole application, in English, with a tab that is connected. */
export async function openConnectedWindow(t: TestContext, connection: ConnectionConfig, changes: SettingsChanges = {}) {
  const application = await startApplication(t);
  const page = await application.mainPage();
  await connectInEnglish(page, connection, changes);
  return { application, page };
}

export async function connectInEnglish(page: Page, connection: ConnectionConfig, changes: SettingsChanges = {}) {
  await page.getByText("新建连接").first().waitFor();
  await page.evaluate(
    async ([connection, changes]) => {
      const { store } = window.zyravik;
      await store.saveConnection(connection);
      const settings = await store.getSettings();
      const sftp = { ...settings.sftp, ...changes.sftp };
      await store.saveSettings({ ...settings, ...changes, language: "en-US", sftp });
    },
    [connection, changes] as const,
  );
  // A window reads its settings again when it gets the focus.
  const newTab = page.getByRole("button", { name: "New tab", exact: true });
  await waitUntil(async () => {
    await page.evaluate(() => window.dispatchEvent(new Event("focus")));
    return newTab.isVisible();
  });
  await newTab.click();
  await page.getByRole("button", { name: `Connect ${connection.name}` }).click();
  await page
    .locator(".xterm-rows:visible")
    .getByText(/^tester\$/)
    .waitFor();
}
