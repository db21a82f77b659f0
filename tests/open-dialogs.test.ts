import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { test } from "node:test";
import { crashPage, createHome, startApplication } from "./support/browser.ts";
import { waitUntil } from "./support/wait.ts";

const ENTRIES = { name: "half 天", host: "half.test", password: "Secret77" };

/**
 * The files of the application and its browser in which the text stands in the clear, with one or two bytes a letter.
 */
function filesWith(home: string, text: string): string {
  const pattern = `${text}|${[...text].join("\\x00")}`;
  // Some files go while they are read.
  return spawnSync("grep", ["-rlasP", pattern, home], { env: { ...process.env, LC_ALL: "C" } }).stdout.toString();
}

test("a half-filled connection outlives a crash of the page and the end of the browser, until it is closed", async (t) => {
  const home = createHome(t);
  const application = await startApplication(t, { home });
  let page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
  const keptCopy = () => page.evaluate(() => window.zyravik.system.fetchDialogs());
  const checkEntries = async () => {
    page = await application.mainPage();
    for (const [field, text] of Object.entries(ENTRIES)) {
      const control = page.locator(`#connection-${field}`);
      await waitUntil(async () => (await control.inputValue()) === text);
    }
  };

  await page.keyboard.press("Control+n");
  for (const [field, text] of Object.entries(ENTRIES)) await page.locator(`#connection-${field}`).fill(text);
  await waitUntil(async () => (await keptCopy()).includes(ENTRIES.password));
  await crashPage(page);
  await checkEntries();
  await application.killBrowser();
  await checkEntries();
  assert.equal(filesWith(home, ENTRIES.password), "");

  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "不保存" }).click();
  await page.getByRole("dialog").first().waitFor({ state: "detached" });
  await application.killBrowser();
  page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
  assert.equal(await keptCopy(), "");
  assert.equal(await page.getByRole("dialog").count(), 0);
});
