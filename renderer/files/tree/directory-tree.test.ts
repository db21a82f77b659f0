/*
 * Opens a file manager on a directory with 60 subdirectories and moves back and forth between two
 * of them at a series of tree heights, to see that it survives a name too wide for the tree. It
 * passes when each directory opened becomes the selected tree item.
 */
import test from "node:test";
import { openTabs } from "../../../tests/support/open-tabs.ts";
import { showScrollBars } from "../../../tests/support/page.ts";
import { serveListings } from "../../../tests/support/remote-listings.ts";
import { StandInCore } from "../../../tests/support/stand-in-core.ts";

showScrollBars();

test("a long name whose scroll bar leaves no room for it does not end the file manager", async (t) => {
  const core = new StandInCore();
  // Counting from 100 keeps the numbers at three digits. Index 40 gives dir-140 followed by 100
  // more characters.
  const names = Array.from({ length: 60 }, (_, index) => `dir-${index + 100}${index === 40 ? "-long".repeat(20) : ""}`);
  serveListings(core, ["/root/", ...names.map((name) => `/root/${name}/`)]);
  const { page } = await openTabs(t, { web: "connected" }, { core });
  const tree = page.getByRole("tree");
  const open = async (name: string) => {
    await page.getByRole("button", { name: "Path", exact: true }).click();
    await page.getByRole("textbox", { name: "Path" }).fill(`/root/${name}`);
    await page.keyboard.press("Enter");
    await tree.getByRole("treeitem", { name, exact: true, selected: true }).waitFor();
  };
  await page.locator(".file-list").getByText("dir-100").waitFor();
  // Only some heights draw the long name without its scroll bar, and leave it out with that.
  for (let height = 200; height < 222; height += 1) {
    // The 22 heights from 200 to 221 cover one full row height, pixel by pixel.
    await tree.evaluate(({ style }, height) => style.setProperty("height", `${height}px`), height);
    await open("dir-131");
    await open("dir-100");
  }
});
