/*
 * Checks the welcome view on two levels. The helpers that order connections, write addresses and
 * part the slogan are called directly with small tables, while the rest runs in a page from
 * openWorkbenchPage. The tests of the list fill a StandInCore before the page opens, act on the
 * rows, and then read from the core which calls arrived. Controls are found by their Chinese
 * names, except where a test sets the language to en-US. The last two tests watch the animations
 * of the document instead of calls.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { ConnectionFolder } from "../../bridge/records/connections.ts";
import { waitForNotice } from "../../tests/support/notices.ts";
import { connection } from "../../tests/support/records.ts";
import { StandInCore } from "../../tests/support/stand-in-core.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { openWorkbenchPage } from "../../tests/support/workbench-page.ts";
import { addressOf, recentConnections } from "./recent-connections.ts";
import { splitSloganText } from "./slogan-text.ts";

// Connections without a time come after those with one. Among equals 阿里 precedes 王, and both
// precede the Latin names, an order that a plain comparison of character codes would not give.
test("the connections last used come first, and names decide among equals as in Chinese", () => {
  const names = (list: [name: string, lastConnectedAt?: number][]) =>
    recentConnections(list.map(([name, lastConnectedAt]) => connection({ name, lastConnectedAt }))).map(
      (listed) => listed.name,
    );
  assert.deepEqual(names([["b"], ["a", 1], ["王"], ["阿里"], ["a"], ["z", 2], ["c", 1]]), [
    "z",
    "a",
    "c",
    "阿里",
    "王",
    "a",
    "b",
  ]);
  // The times run from 1 to 51, so "0" is the connection used longest ago and the one that falls
  // out of a list of 50.
  const many = Array.from({ length: 51 }, (_, index): [string, number] => [`${index}`, index + 1]);
  assert.deepEqual([names(many).length, names(many).includes("0")], [50, false]);
});

// Port 22 is left out. An IPv6 address needs brackets only when a port follows, since its own
// colons would run into the port, and brackets already there are not doubled.
for (const [host, port, address] of [
  ["web.test", 22, "web.test"],
  ["web.test", 2222, "web.test:2222"],
  ["2001:db8::1", 22, "2001:db8::1"],
  ["2001:db8::1", 2222, "[2001:db8::1]:2222"],
  ["[2001:db8::1]", 2222, "[2001:db8::1]:2222"],
] as const) {
  test(`port ${port} of ${host} is shown as ${address}`, () => assert.equal(addressOf({ host, port }), address));
}

// In the first slogan the wide gap wins over the earlier single blank: 13 characters and a gap of
// 2 give offset 15. The second has only one blank, after 6 characters, hence 7.
for (const [text, terminal, world, worldOffset] of [
  ["Zyra terminal  Zyra world", "Zyra terminal", "Zyra world", 15],
  ["Zyra终端 Zyra世界", "Zyra终端", "Zyra世界", 7],
  ["Zyravik", "Zyravik", "", 0],
] as const) {
  test(`the slogan "${text}" is parted into its words`, () =>
    assert.deepEqual(splitSloganText(text), { terminal, world, worldOffset }));
}

test("an empty tab lists the saved connections afresh and turns into the session that is chosen", async (t) => {
  const core = new StandInCore();
  core.settings = { ...core.settings, language: "en-US" };
  core.folders = [{ id: "shop", name: "Shop" }] as ConnectionFolder[];
  // The folder "gone" is not among the folders, so its row has to show "-" in that column.
  core.connections = [
    connection({ id: "old", name: "old", lastConnectedAt: 1, folderId: "gone" }),
    connection({ id: "new", name: "new", lastConnectedAt: 2, folderId: "shop" }),
  ];
  const { page } = await openWorkbenchPage(t, { core });
  const rows = page.getByRole("button", { name: /^Connect / });
  await rows.nth(1).waitFor();
  assert.deepEqual(
    (await rows.allInnerTexts()).map((row) => row.split(/\s+/)),
    [
      ["new", "192.0.2.1", "Shop", "deploy"],
      ["old", "192.0.2.1", "-", "deploy"],
    ],
  );

  // Added behind the back of the open page, so the third row appears only if the new tab asks the
  // core again. Without a time it sorts last, which leaves "old" at index 1.
  core.connections = [...core.connections, connection({ id: "other", name: "other" })];
  await page.getByRole("button", { name: "New tab" }).click();
  await rows.nth(2).waitFor();
  await rows.nth(1).dblclick();
  await page.getByRole("tab", { name: "old", selected: true }).waitFor();
  // Two titles, not three: the tab in which the row was chosen became the session, and the first
  // one stayed.
  assert.deepEqual(await page.locator(".tab__title").allInnerTexts(), ["New Tab", "old"]);
  // The double click consists of two clicks, yet only one connection may come of it.
  assert.equal(core.callsOf("ssh:connect").length, 1);
});

test("a double click or a held Enter opens one remote desktop, and not what takes its place in the list", async (t) => {
  const core = new StandInCore();
  const ssh = connection({ id: "web", name: "web", lastConnectedAt: 2 });
  core.connections = [ssh, connection({ id: "desk", name: "desk", type: "rdp", lastConnectedAt: 1 })];
  core.handlers["rdp:connect"] = () => "desk";
  const { page } = await openWorkbenchPage(t, { core });
  const rows = page.locator(".recent-connections__row");
  const isFirst = (name: string) => rows.first().getByText(name).waitFor();
  await isFirst("web");
  // Opening "desk" makes it the connection last used, so the two rows change places and "web" ends
  // up last.
  await rows.last().click();
  await isFirst("desk");
  // Plays the second click of a double click, which would now hit "web" because the list has moved
  // under the pointer. It must open nothing.
  await rows.last().dispatchEvent("click", { detail: 2 });
  await rows.first().focus();
  // Pressing down again without letting go is sent as a repeat of the held key, so the three
  // presses may add only one call.
  for (let repeat = 0; repeat < 3; repeat += 1) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await waitUntil(() => core.callsOf("rdp:connect").length === 2);
  // The wait above ends as soon as there are two calls. Going through another tab gives a surplus
  // call time to arrive before the counts are read again.
  await page.getByRole("button", { name: "新建标签" }).click();
  await rows.first().waitFor();
  assert.deepEqual([core.callsOf("rdp:connect").length, core.callsOf("ssh:connect").length], [2, 0]);
});

test("a row's menu comes by pointer and by keyboard, and takes a connection away", async (t) => {
  const core = new StandInCore();
  core.connections = ["one", "two"].map((name) => connection({ id: name, name }));
  // The first deletion fails, so the row "one" stays and its menu can be opened again.
  core.handlers["store:delete-connection"] = () => {
    throw new Error("只读");
  };
  const { page } = await openWorkbenchPage(t, { core });
  const row = (name: string) => page.getByRole("button", { name: `连接 ${name}` });
  const marked = page.locator(".recent-connections__row.is-selected");

  await row("one").focus();
  await page.keyboard.press("Shift+F10");
  await page.getByRole("menu", { name: /one/ }).waitFor();
  // Only the right click further down marks its row; the menu opened by keyboard leaves the rows
  // unmarked.
  assert.equal(await marked.count(), 0);
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  await waitForNotice(page, "删除失败: 只读");
  await page.keyboard.press("Escape");
  assert.equal(await page.getByRole("menu").count(), 0);
  // Tab leaves the menu while its last entry, the deletion, has the focus. It must close without
  // deleting, which the list of calls at the end confirms.
  for (const key of ["Shift+F10", "End", "Tab"]) await page.keyboard.press(key);
  await page.getByRole("menu").waitFor({ state: "detached" });

  core.handlers["store:delete-connection"] = () => undefined;
  await row("two").click({ button: "right" });
  await marked.getByText("two").waitFor();
  await page.getByRole("menuitem", { name: "删除" }).click();
  await row("two").waitFor({ state: "detached" });
  // The failed call for "one" is recorded too, so exactly one call for each row is expected.
  assert.deepEqual(core.callsOf("store:delete-connection"), [["one"], ["two"]]);
});

test("the slogan rests while nobody is at the window, or a dialog lies over it", async (t) => {
  const { page } = await openWorkbenchPage(t);
  // Looks at the animations of the whole document, so waiting for false succeeds only when none of
  // them runs.
  const moves = (wanted: boolean) =>
    waitUntil(async () => {
      const states = await page.evaluate(() => document.getAnimations().map(({ playState }) => playState));
      return states.includes("running") === wanted;
    });
  await moves(true);
  await page.getByRole("button", { name: "新建连接" }).click();
  await moves(false);
  await page.keyboard.press("Escape");
  await moves(true);

  // From here the page's timers follow a clock set by hand. The move of the pointer starts the
  // wait of 30 seconds anew, and 31 seconds then pass without real waiting.
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 60_000);
  await page.mouse.move(600, 200);
  await page.clock.runFor(31_000);
  await moves(false);
  await page.mouse.move(610, 200);
  await moves(true);
});

test("the slogan moves without making the view wider", async (t) => {
  const { page } = await openWorkbenchPage(t);
  await page.locator(".slogan").waitFor();
  const widths = await page.evaluate(() => {
    const view = document.querySelector(".welcome");
    // Puts the animations at 0, 500 and so on up to 7000 ms and measures at each point, so nothing
    // depends on the speed of the machine.
    return Array.from({ length: 15 }, (_, halfSecond) => {
      for (const animation of document.getAnimations()) animation.currentTime = halfSecond * 500;
      // A missing view gives null, which fails the comparison with 0 instead of passing unnoticed.
      return view && view.scrollWidth - view.clientWidth;
    });
  });
  assert.deepEqual(new Set(widths), new Set([0]));
});
