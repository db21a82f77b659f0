import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import { createHome } from "./support/browser.ts";
import { openConnectedWindow } from "./support/connected-window.ts";
import { dropFiles } from "./support/drop-files.ts";
import { writeTree } from "./support/remote-tree.ts";
import { startSshServer } from "./support/ssh-server.ts";

test("dropped files are uploaded, and a download survives a pause and a lost link", async (t) => {
  const server = await startSshServer(t);
  const remote = writeTree(server, "shop", { "notes.txt": "old" });
  const home = createHome(t);
  const [local, downloads] = [path.join(home, "out"), path.join(home, "in")];
  const archive = randomBytes(24 * 1024 * 1024);
  mkdirSync(path.join(local, "site"), { recursive: true });
  writeFileSync(path.join(local, "site", "index.html"), "<p>");
  writeFileSync(path.join(local, "notes.txt"), "new");
  writeFileSync(path.join(local, "dump.bin"), archive);

  const { page } = await openConnectedWindow(t, server.connection(), {
    sftp: { defaultLocalPath: downloads, askDownloadLocation: false },
  });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const listed = (name: string) => page.locator(`[role=grid] [data-path="${remote}/${name}"]`);
  const row = (name: string, status: string) =>
    page.locator(".transfer-row", { hasText: name }).filter({ hasText: status });

  await page.locator(`[role=grid] [data-path="${remote}"]`).dblclick();
  await listed("notes.txt").waitFor();
  await dropFiles(
    listed("notes.txt"),
    ["site", "notes.txt", "dump.bin"].map((name) => path.join(local, name)),
  );
  await press("Overwrite");
  await row("index.html", "Upload complete").waitFor();
  await listed("dump.bin").waitFor();
  assert.equal(readFileSync(path.join(remote, "notes.txt"), "utf8"), "new");
  assert.equal(readFileSync(path.join(remote, "site", "index.html"), "utf8"), "<p>");

  await press("Speed limit");
  await page.keyboard.type("0.1\n");
  await listed("dump.bin").click();
  // Watched from the start, because a notice is gone after some seconds.
  const placeOf = (shown: string) =>
    page.waitForFunction((selector) => {
      const [tabs, found] = [".tab-bar", selector].map((it) => document.querySelector(it)?.getBoundingClientRect());
      return tabs && found && `${selector} lies ${found.top >= tabs.bottom ? "below" : "over"} the tabs`;
    }, shown);
  const places = Promise.all([".notice", ".transfer-popover"].map(placeOf));
  await press("Download selected files or folders");
  for (const place of await places) assert.match(`${await place.jsonValue()}`, /below/);
  await row("dump.bin", "Downloading")
    .getByText(/K\/24M|M\/24M/)
    .waitFor();
  await press("Pause dump.bin");
  await press("Resume dump.bin");
  await row("dump.bin", "Downloading").waitFor();
  await server.dropLinks();
  await page.getByRole("button", { name: "Failed (1)" }).click();
  await row("dump.bin", "Download failed").waitFor();
  assert.ok(!existsSync(path.join(downloads, "dump.bin")));

  // A session that loses its link under a request connects again by itself.
  await page.locator("[role=grid] [data-path]").first().waitFor();
  await press("Remove limit");
  await press("Continue dump.bin");
  await row("dump.bin", "Download complete").waitFor();
  assert.ok(readFileSync(path.join(downloads, "dump.bin")).equals(archive));
  assert.deepEqual(readdirSync(downloads), ["dump.bin"]);
});
