import { test } from "node:test";
import { openConnectedWindow } from "./support/connected-window.ts";
import { startExcessiveServer } from "./support/excessive-server.ts";
import { startSshServer } from "./support/ssh-server.ts";

test("a server whose every name is a megabyte long holds up neither the window nor another tab", async (t) => {
  const server = await startSshServer(t);
  const { page } = await openConnectedWindow(t, server.connection({ name: "quiet" }));
  const hostile = { ...(await startExcessiveServer(t, "long names")), name: "hostile" };
  await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), hostile);
  await page.getByRole("button", { name: "New tab", exact: true }).click();
  await page.getByRole("button", { name: "Connect hostile" }).click();

  // The mount point, the directory and the host's name.
  await page.locator(".monitor-disks").getByText("/[U+200B]").waitFor();
  await page.locator(".monitor-overview").press("Enter");
  await page.getByRole("dialog", { name: "System Info" }).getByText("host[U+200B]").first().waitFor();
  await page.keyboard.press("Escape");

  await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), { ...hostile, name: "renamed" });
  await page.getByRole("tab", { name: "quiet" }).click();
  await page.keyboard.type("echo still''there\n");
  await page.locator(".xterm-rows:visible").getByText("stillthere").waitFor();
});
