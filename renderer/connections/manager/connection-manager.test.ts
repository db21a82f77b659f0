import assert from "node:assert/strict";
import { after, type TestContext, test } from "node:test";
import type { Locator, Page } from "playwright-core";
import type { ConnectionConfig, ConnectionFolder } from "../../../bridge/records/connections.ts";
import { clipboardText } from "../../../tests/support/clipboard.ts";
import { waitForNotice } from "../../../tests/support/notices.ts";
import { connection } from "../../../tests/support/records.ts";
import { StandInCore } from "../../../tests/support/stand-in-core.ts";
import { openStoredData } from "../../../tests/support/stored-data.ts";
import { waitUntil } from "../../../tests/support/wait.ts";
import { openWorkbenchPage } from "../../../tests/support/workbench-page.ts";

/**
 * One store serves the whole file. This relies on `node:test` running the tests of a file one
 * after another, as it does by default.
 */
const data = await openStoredData();
after(data.remove);
data.registerHandlers();

/**
 * The id is the name too, so a test can use one word for the row and for the record. Folders begin
 * closed, and what lies in them has no row until `openFolders` or a search shows it.
 */
const folder = (id: string, parentId: string | null = null): ConnectionFolder => ({
  id,
  name: id,
  parentId,
  expanded: false,
});
const server = (id: string, folderId?: string): ConnectionConfig => connection({ id, name: id, folderId });

/** The connection manager before the real store, which holds the library given. */
async function openManager(t: TestContext, folders: ConnectionFolder[], connections: ConnectionConfig[]) {
  const { store, system } = data.openBridgedPage().zyravik;
  await store.getConnections();
  await store.getFolders();
  await store.saveFolders(folders);
  await store.saveConnections(connections);
  // What earlier tests deleted would still be here, and labels such as "Trash (2)" count from an
  // empty trash.
  await store.emptyConnectionTrash();

  const core = new StandInCore();
  // The tests find buttons, menu entries and notices by their English texts.
  core.settings.language = "en-US";
  // Calls from the page go straight to the real store. A test can replace one entry afterwards,
  // and the others go on working.
  Object.assign(core.handlers, {
    "store:get-connections": store.getConnections,
    "store:get-folders": store.getFolders,
    "store:save-connection": store.saveConnection,
    "store:save-connections": store.saveConnections,
    "store:save-folders": store.saveFolders,
    "store:delete-connection": store.deleteConnection,
    "store:trash-folder": store.trashFolder,
    "store:get-connection-trash": store.getConnectionTrash,
    "store:restore-connection-trash": store.restoreConnectionTrash,
    "store:delete-connection-trash": store.deleteConnectionTrash,
    "store:empty-connection-trash": store.emptyConnectionTrash,
    "system:encrypt-password": system.encryptPassword,
  });
  const { page } = await openWorkbenchPage(t, { core });
  await page.getByRole("button", { name: "Connection Manager" }).first().click();
  // Just the start of the title is compared, since the trash view has a title of its own and the
  // tests go on using this locator there.
  const manager = page.getByRole("dialog", { name: /^Connection Manager/ });
  await manager.getByRole("tree").waitFor();
  return { core, page, manager, store };
}

/**
 * The name must be followed by the full-width comma or the end, so "db" doesn't find "db (Copy)",
 * nor "folder-2" the row of "folder-20". It goes into the pattern as it is, so it must hold no
 * characters that mean something in a regular expression.
 */
const rowOf = (place: Page | Locator, name: string) =>
  place.getByRole("treeitem", { name: new RegExp(`^(Group )?${name}(，|$)`) });
/**
 * Waits until the element is the focused one, and fails by running out of time.
 */
const isFocused = (element: Locator) => element.and(element.page().locator(":focus")).waitFor();

/** The rows shown, each with as many dots before it as it lies deep. */
const shownRows = (manager: Locator): Promise<string> =>
  manager
    .getByRole("treeitem")
    .evaluateAll((rows) =>
      rows
        .map((row) => ".".repeat(Number(row.ariaLevel) - 1) + row.querySelector(".tree-row__name")?.textContent)
        .join(" "),
    );
/**
 * The failed wait is swallowed on purpose: the comparison after it then reports both the rows
 * shown and those expected, which a timeout would not.
 */
const shows = async (manager: Locator, expected: string) => {
  await waitUntil(async () => (await shownRows(manager)) === expected).catch(() => {});
  assert.equal(await shownRows(manager), expected);
};

/**
 * The arrow toggles, so a folder that is open gets closed. A parent has to be named before its
 * child, whose row doesn't exist until then.
 */
async function openFolders(manager: Locator, ...names: string[]): Promise<void> {
  for (const name of names) await rowOf(manager, name).locator(".tree-row__arrow").click();
}

/**
 * Leaves the button pressed, so that a test can look at the drop mark before it releases the
 * mouse. `share` is the height within the target at which the pointer stops: 0.2 lies near the top
 * of a row, 0.5 in its middle and 0.95 near its bottom.
 */
async function drag(page: Page, from: Locator, to: Locator, share: number): Promise<void> {
  const start = await from.boundingBox();
  const end = await to.boundingBox();
  assert.ok(start && end);
  await page.mouse.move(start.x + 60, start.y + start.height / 2);
  await page.mouse.down();
  // Like a quick hand, the pointer stops where it arrives, without a further small move.
  await page.mouse.move(end.x + 80, end.y + end.height * share, { steps: 2 });
}

test("the library is put in order from the keyboard alone", async (t) => {
  const { page, manager, store } = await openManager(t, [], [server("one"), server("two")]);
  const keyboard = page.keyboard;
  await isFocused(manager.getByLabel("Search connections"));
  // One Tab is enough to reach the button for a new group, because the button that clears the
  // search is drawn only when there is text.
  await keyboard.press("Tab");
  await keyboard.press("Enter");
  // The blanks around the name must be gone in the row that is compared below.
  await keyboard.type(" prod ");
  await keyboard.press("Enter");
  await shows(manager, "one two prod");
  await isFocused(rowOf(manager, "prod"));

  // From "one two prod" the first press gives "one prod two", the second "prod one two". The
  // second works only if the focus has moved along with the row.
  await keyboard.press("Alt+ArrowUp");
  await keyboard.press("Alt+ArrowUp");
  await shows(manager, "prod one two");
  // The entry is chosen by its place: the one above the last begins a subgroup. A different order
  // in the folder menu would break these steps.
  await keyboard.press("Shift+F10");
  await keyboard.press("End");
  await keyboard.press("ArrowUp");
  await keyboard.press("Enter");
  await keyboard.type("db");
  await keyboard.press("Enter");
  await shows(manager, "prod .db one two");
  await isFocused(rowOf(manager, "db"));

  // Into the subfolder by the menu's own menu.
  for (const name of ["one", "two"]) {
    await keyboard.press("ArrowDown");
    await isFocused(rowOf(manager, name));
  }
  await keyboard.press("ContextMenu");
  await page.getByRole("menuitem", { name: "Move to" }).focus();
  // Opens the submenu of targets, where End goes to the last one, the folder db.
  await keyboard.press("ArrowRight");
  await keyboard.press("End");
  await keyboard.press("Enter");
  // The folder db is still closed, so "two" has no row until the arrow key opens it.
  await rowOf(manager, "db").focus();
  await keyboard.press("ArrowRight");
  await shows(manager, "prod .db ..two one");
  // The page may show the move before the store has it. Any folder will do here, since "two" began
  // without one and the rows above have already shown which it is.
  await waitUntil(async () => (await store.getConnections()).find(({ id }) => id === "two")?.folderId);
});

// The new folder's name "old" doesn't match the search for "one". The row can stay in view only
// because beginning a folder empties the search.
test("a folder begun beside what a search found stays in view", async (t) => {
  const { page, manager } = await openManager(t, [folder("prod"), folder("db", "prod")], [server("one", "db")]);
  await manager.getByLabel("Search connections").fill("one");
  // The folders prod and db stand above the hit as its path, and the key has to pass over both.
  await page.keyboard.press("ArrowDown");
  await isFocused(rowOf(manager, "one"));
  await rowOf(manager, "db").click({ button: "right" });
  await page.getByRole("menuitem", { name: "New Subgroup" }).click();
  await page.keyboard.type("old");
  await page.keyboard.press("Enter");
  await shows(manager, "prod .db ..one ..old");
  await isFocused(rowOf(manager, "old"));
});

test("a name is saved once or not at all", async (t) => {
  const { core, page, manager, store } = await openManager(t, [folder("prod")], [server("web")]);
  // Leaves the row's name in an input with the whole text selected, so what is typed next replaces
  // it and a single Delete empties it.
  const rename = async (name: string) => {
    await rowOf(manager, name).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Rename" }).click();
  };
  await rename("web");
  await page.keyboard.type("other");
  await page.keyboard.press("Escape");
  await isFocused(rowOf(manager, "web"));
  assert.equal(core.callsOf("store:save-connection").length, 0);

  await rename("web");
  // An empty name is refused: the input stays, marked as invalid and with the focus, so the typing
  // below goes on in it.
  await page.keyboard.press("Delete");
  await page.keyboard.press("Enter");
  await manager.locator("input[aria-invalid]:focus").waitFor();
  await page.keyboard.type("mail");
  await page.keyboard.press("Enter");
  await isFocused(rowOf(manager, "mail"));
  await waitUntil(async () => (await store.getConnections())[0]?.name === "mail");
  // One save for the three attempts on this row: Escape and the empty name stored nothing, and the
  // input going away after Enter didn't store the name again.
  assert.equal(core.callsOf("store:save-connection").length, 1);

  // Here no Enter follows. Leaving the input has to save the name, first by a click on the search
  // field and then by a click that closes the whole manager.
  await rename("prod");
  await page.keyboard.type("lab");
  await manager.getByLabel("Search connections").click();
  await waitUntil(async () => (await store.getFolders())[0]?.name === "lab");

  await rename("lab");
  await page.keyboard.type("home");
  await page.mouse.click(5, 400); // beside the manager, which closes
  await waitUntil(async () => (await store.getFolders())[0]?.name === "home");
});

test("a dragged selection keeps its order, and a folder learns before the drop where it can't go", async (t) => {
  const { page, manager } = await openManager(
    t,
    [folder("prod"), folder("db", "prod"), folder("lab"), folder("old", "lab")],
    [server("one"), server("two"), server("three"), server("last", "prod")],
  );
  await openFolders(manager, "prod");
  // Selected in the order three, one, and dragged by three. They must still arrive as one, three,
  // the order they have in the tree.
  await rowOf(manager, "three").click();
  await rowOf(manager, "one").click({ modifiers: ["Control"] });
  await drag(page, rowOf(manager, "three"), rowOf(manager, "last"), 0.2);
  await page.mouse.up();
  await shows(manager, "prod .db .one .three .last lab two");

  // Its subfolder would be the fourth level; beside the folder there is room for both.
  await drag(page, rowOf(manager, "lab"), rowOf(manager, "db"), 0.5);
  // No mark may be left before the mouse is released, for that is how the user learns that the
  // drop won't work. The release then has to pass without a notice.
  await manager.locator(".is-drop-target, .tree-list__drop-line").waitFor({ state: "detached" });
  await page.mouse.up();
  assert.equal(await page.getByText("Folders can be nested").count(), 0);
  // Near the lower edge the folder goes after db instead of into it. That puts lab on the second
  // level and old on the third.
  await drag(page, rowOf(manager, "lab"), rowOf(manager, "db"), 0.95);
  await manager.locator(".tree-list__drop-line").waitFor();
  await page.mouse.up();
  await shows(manager, "prod .db .lab .one .three .last two");

  await rowOf(manager, "one").click();
  await rowOf(manager, "last").click({ modifiers: ["Shift"] });
  // The selection is one, three and last, so the target three belongs to what is being dragged.
  // This drop is refused with a notice, and the selection outlives it for the next drag.
  await drag(page, rowOf(manager, "one"), rowOf(manager, "three"), 0.2);
  await page.mouse.up();
  await waitForNotice(page, "Cannot drop onto an item in the current selection");
  // Near the bottom of the tree, below its last row, the drop goes to the end of the top level.
  await drag(page, rowOf(manager, "one"), manager.getByRole("tree"), 0.95);
  await page.mouse.up();
  await shows(manager, "prod .db .lab two one three last");
});

// Escape must reach just the topmost thing: the question, then the editor, then the manager. Each
// step waits until the thing before has gone, because the manager ignores a request to close while
// the editor is open.
test("Escape closes one thing after another, and no changed connection unasked", async (t) => {
  const { page, manager, store } = await openManager(
    t,
    [folder("prod")],
    [server("one", "prod"), server("two", "prod")],
  );
  const editor = page.locator(".connection-dialog");
  const question = page.getByRole("dialog", { name: "Unsaved changes" });
  await openFolders(manager, "prod");
  await rowOf(manager, "one").click({ button: "right" });
  await page.getByRole("menuitem", { name: "New connection after this" }).click();
  await editor.getByLabel("Host").fill("192.0.2.9");
  // The host was changed, so the first Escape brings up the question. The second takes away the
  // question alone, and the editor still has the host that is saved below.
  await page.keyboard.press("Escape");
  await question.waitFor();
  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  await editor.getByLabel("Password", { exact: true }).fill("secret");
  await editor.getByRole("button", { name: "Save", exact: true }).click();
  // The new connection stands right after the one whose menu it came from. It was given no name,
  // so its host is shown.
  await shows(manager, "prod .one .192.0.2.9 .two");

  await rowOf(manager, "two").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Edit" }).click();
  await editor.waitFor();
  await page.keyboard.press("Escape");
  await editor.waitFor({ state: "detached" });
  await page.keyboard.press("Escape");
  await manager.waitFor({ state: "detached" });
  // The two given at the start and the new one; closing the unchanged editor neither added nor
  // removed any.
  assert.equal((await store.getConnections()).length, 3);
});

test("a change that can't be stored is taken back, and said", async (t) => {
  const { core, page, manager } = await openManager(t, [folder("prod")], [server("one"), server("two")]);
  // Kept so that the real store can be put back for the second half of the test.
  const save = core.handlers["store:save-connections"] as (records: ConnectionConfig[]) => Promise<void>;
  core.handlers["store:save-connections"] = () => {
    throw new Error("the disk is full");
  };
  await rowOf(manager, "one").focus();
  await page.keyboard.press("Alt+ArrowDown");
  await waitForNotice(page, "Save failed: the disk is full");
  await shows(manager, "prod one two");
  await isFocused(rowOf(manager, "one"));

  core.handlers["store:save-connections"] = save;
  // The same key once more, without a click in between. It moves the row only if the failed
  // attempt left both the order and the focus as they were.
  await page.keyboard.press("Alt+ArrowDown");
  await shows(manager, "prod two one");
});

test("a batch goes on after the manager has closed, and what failed stays selected", async (t) => {
  const { core, page, manager } = await openManager(t, [], [server("one"), server("two"), server("three")]);
  const connect = core.handlers["ssh:connect"] as () => string;
  // Holds the function that lets the connect of "three" go on, so the test decides when that
  // happens. The other two fail at once.
  const waiting: (() => void)[] = [];
  core.handlers["ssh:connect"] = async ({ id }: ConnectionConfig) => {
    if (id !== "three") throw new Error("no");
    await new Promise<void>((resolve) => waiting.push(resolve));
    return connect();
  };
  const sessionId = () => [...core.sessions.keys()][0] ?? "";
  const selectAll = async () => {
    await rowOf(manager, "one").click();
    await rowOf(manager, "three").click({ modifiers: ["Shift"] });
  };
  await rowOf(manager, "one").click();
  await rowOf(manager, "two").click({ modifiers: ["Control"] });
  await manager.getByRole("button", { name: "Connect Selected", exact: true }).click();
  await waitForNotice(page, "Connect Selected finished: 0 succeeded, 2 failed");
  // Both failed, so both stay selected and could be tried again right away.
  assert.equal(await manager.getByRole("treeitem", { selected: true }).count(), 2);

  await selectAll();
  await manager.getByRole("button", { name: "Connect Selected", exact: true }).click();
  // From here on the connect of "three" is under way, and the manager closes in the middle of the
  // batch.
  await waitUntil(() => waiting.length === 1);
  await page.keyboard.press("Escape");
  await manager.waitFor({ state: "detached" });
  // Opens another dialog while the batch is still running. When the batch ends, it must not close
  // this one, which the last line of the test checks.
  await page.keyboard.press("Control+n");
  await page.locator(".connection-dialog").waitFor();
  waiting[0]?.();
  // What the server refuses has not succeeded.
  await waitUntil(() => core.sessions.size === 1);
  // The connect call itself has returned a session, but the error arrives before the session is
  // up. So "three" counts as failed, and the notice says 3 failed instead of 1 succeeded.
  core.emit("ssh:error", sessionId(), "connect ECONNREFUSED");
  await waitForNotice(page, "Connect Selected finished: 0 succeeded, 3 failed");
  assert.equal(await page.locator(".connection-dialog").count(), 1);
});

test("a session ended from the tree can be started again from its tab", async (t) => {
  const { core, page, manager } = await openManager(t, [folder("prod")], [server("web", "prod")]);
  // Answers as a server would, with an event that the session has closed and the reason for it.
  // The tab learns of the end through this event.
  core.handlers["ssh:disconnect"] = (id: string) => core.emit("ssh:closed", id, { reason: "intentional_disconnect" });
  await openFolders(manager, "prod");
  await rowOf(manager, "web").dblclick();
  await manager.waitFor({ state: "detached" });
  await waitUntil(() => core.sessions.size === 1);
  assert.equal(await page.getByRole("tab").count(), 1); // the empty one was taken over
  core.connected([...core.sessions.keys()][0] ?? "");

  await page.getByRole("button", { name: "Connection Manager" }).first().click();
  // The menu of the folder counts the sessions running within it, here the one of "web".
  await rowOf(manager, "prod").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Disconnect all 1" }).click();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Connect", exact: true }).click();
  // The tab must take up its old session with a reconnect, not begin another one with a new
  // connect.
  await waitUntil(() => core.callsOf("ssh:reconnect").length === 1);
});

test("a deleted folder comes back from the trash with all that lay in it", async (t) => {
  // Sealed by the real encryption, so that decrypting the restored record at the end shows that
  // the password came through the trash unharmed.
  const sealed = await data.openBridgedPage().zyravik.system.encryptPassword("secret");
  const { page, manager, store } = await openManager(
    t,
    [folder("prod"), folder("db", "prod")],
    [{ ...server("web", "prod"), password: sealed }, server("main", "db"), server("lab")],
  );
  await rowOf(manager, "prod").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByText('Move the folder "prod" and its contents to Trash?').waitFor();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await shows(manager, "lab");
  await rowOf(manager, "lab").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await manager.getByText("No connections configured").waitFor();

  // Two entries for five deleted records: the folder prod went in together with db, web and main,
  // and lab went in by itself.
  await manager.getByRole("button", { name: "Trash (2)" }).click();
  // The entry is called prod, yet it has to be found by the names of what lies in it.
  await manager.getByLabel("Search connections").fill("db main");
  // The second click of the double click must not restore anything twice; the rows compared below
  // hold each name once.
  await manager.getByRole("button", { name: "Restore prod" }).dblclick();
  await waitForNotice(page, "Connection restored");
  // The search text is still there and the entry left, lab, doesn't match it. So the view speaks
  // of no results, not of an empty trash.
  await manager.getByText("No matching results").waitFor();
  await manager.getByRole("button", { name: "Back to connections" }).click();
  await openFolders(manager, "prod", "db");
  await shows(manager, "prod .db ..main .web");
  const web = (await store.getConnections()).find(({ id }) => id === "web");
  assert.equal(data.stores.decryptPassword(web?.password ?? ""), "secret");

  await manager.getByRole("button", { name: "Trash (1)" }).click();
  await manager.getByRole("button", { name: "Permanently delete lab" }).click();
  await page.keyboard.press("Enter"); // the question begins on Cancel
  assert.equal((await store.getConnectionTrash()).length, 1);
  await manager.getByRole("button", { name: "Empty Trash" }).click();
  await page.getByRole("dialog", { name: "Empty Trash" }).getByRole("button", { name: "OK" }).click();
  await manager.getByText("Trash is empty").waitFor();
});

test("the focus keeps its place when what it was on goes away", async (t) => {
  const names = ["one", "two", "three", "four", "five"];
  const { page, manager } = await openManager(
    t,
    [],
    names.map((name) => server(name)),
  );
  // Focuses the button and presses Enter instead of clicking, so that the focus is certainly on
  // the thing that then goes away.
  const press = async (name: string | RegExp) => {
    await manager.getByRole("button", { name }).focus();
    await page.keyboard.press("Enter");
  };
  await rowOf(manager, "one").click();
  await rowOf(manager, "three").click({ modifiers: ["Shift"] });
  await press("Clear Selection");
  // The button went with the selection, and the focus returns to the row that was clicked last.
  await isFocused(rowOf(manager, "three"));
  await rowOf(manager, "one").click();
  await rowOf(manager, "three").click({ modifiers: ["Shift"] });
  await press("Delete Selected");
  await page.getByRole("dialog", { name: "Delete Selected" }).getByRole("button", { name: "OK" }).click();
  // The rows one to three are gone, so the focus goes on to the first row after them.
  await isFocused(rowOf(manager, "four"));

  // End goes to the last entry of the menu, which deletes the connection without asking. Again the
  // next row takes the focus.
  await page.keyboard.press("Shift+F10");
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  await isFocused(rowOf(manager, "five"));
  await page.getByRole("button", { name: "Trash (4)" }).waitFor();

  await press("Trash (4)");
  await isFocused(manager.getByLabel("Search connections"));
  await press("Restore two");
  // The focus stays on the same kind of button, now that of another entry, so the user can go on
  // with the keyboard.
  await isFocused(manager.getByRole("button", { name: "Restore one" }));
  await press("Permanently delete one");
  await page.getByRole("dialog", { name: "Delete Permanently" }).getByRole("button", { name: "OK" }).click();
  await isFocused(manager.getByRole("button", { name: "Permanently delete three" }));
});

test("a selection holds only what is shown: in a search, in a narrower one, and when a folder closes", async (t) => {
  const names = ["db 7", "hidden", "web 7", "mail 77"];
  const inFolder = ["one", "two"].map((name) => server(name, "prod"));
  const { manager } = await openManager(t, [folder("prod")], [...inFolder, ...names.map((name) => server(name))]);
  await openFolders(manager, "prod");
  await rowOf(manager, "one").click();
  await rowOf(manager, "two").click({ modifiers: ["Control"] });
  await rowOf(manager, "hidden").click({ modifiers: ["Control"] });
  await manager.getByText("3 selected").waitFor();
  // With prod closed, one and two are no longer shown and drop out of the selection. That leaves
  // "hidden", and for a single row there is no count.
  await openFolders(manager, "prod"); // its arrow closes it again
  await manager.getByText("selected").waitFor({ state: "detached" });
  await rowOf(manager, "hidden")
    .and(manager.getByRole("treeitem", { selected: true }))
    .waitFor();

  const search = manager.getByLabel("Search connections");
  await search.fill("7");
  // The range below must be taken from the filtered rows, so the test waits until the filter has
  // taken effect.
  await rowOf(manager, "hidden").waitFor({ state: "detached" });
  await rowOf(manager, "db 7").click();
  // In the full list "hidden" lies between "db 7" and "web 7". The count of 3 instead of 4 shows
  // that the range leaves out what the search hides.
  await rowOf(manager, "mail 77").click({ modifiers: ["Shift"] });
  await manager.getByText("3 selected").waitFor();
  // Of the three selected rows just "mail 77" still matches, so the count disappears once more.
  await search.fill("77");
  await manager.getByText("selected").waitFor({ state: "detached" });
});

test("a copy is complete and goes last, and what is exported stays sealed", async (t) => {
  const db = { ...server("db", "prod"), password: "safe:sealed", tunnels: [] };
  const { core, page, manager, store } = await openManager(t, [folder("prod")], [db, server("web", "prod")]);
  const written: string[] = [];
  // The save dialog accepts the proposed path at once, and the handler for writing keeps path and
  // text one after the other in `written`.
  core.handlers["system:save-dialog"] = ({ defaultPath }: { defaultPath: string }) => defaultPath;
  core.handlers["system:write-text-file"] = (path: string, text: string) => void written.push(path, text);
  const choose = async (entry: string) => {
    await rowOf(manager, "db").click({ button: "right" });
    await page.getByRole("menuitem", { name: entry }).click();
  };
  await openFolders(manager, "prod");
  await choose("Clone");
  // The copy goes to the end of the folder, behind web, not right after its original.
  await shows(manager, "prod .db .web .db (Copy)");
  await waitUntil(async () => (await store.getConnections()).length === 3);
  assert.equal((await store.getConnections())[2]?.password, "safe:sealed");

  await choose("Export Config");
  await waitForNotice(page, "copied to clipboard");
  const copied = await clipboardText(page);
  // Selected from web up to db, while the exported list has to follow the order of the tree: db,
  // web.
  await rowOf(manager, "web").click();
  await rowOf(manager, "db").click({ modifiers: ["Shift"] });
  await manager.getByRole("button", { name: "Export Selected" }).click();
  await waitForNotice(page, "Exported 2 connections");
  const [path = "", exported = ""] = written;
  assert.equal(JSON.parse(copied).password, "safe:sealed");
  assert.match(path, /^connections-\d{13}\.json$/);
  assert.deepEqual(
    JSON.parse(exported).map(({ id }: ConnectionConfig) => id),
    ["db", "web"],
  );
});

test("a thousand connections cost no more than those that can be seen", async (t) => {
  const folders = Array.from({ length: 100 }, (_, index) => folder(`folder-${index}`));
  // The remainder spreads the connections evenly, ten to a folder: server-999 lands in folder-99,
  // since 999 % 100 is 99.
  const connections = Array.from({ length: 1000 }, (_, index) => server(`server-${index}`, `folder-${index % 100}`));
  const { page, manager, store } = await openManager(t, folders, connections);
  const search = manager.getByLabel("Search connections");
  // A blank alone matches everything and shows the folders open, so the 100 folders and 1000
  // connections are all found, 1100 in total.
  await search.fill(" ");
  await manager.getByText("Found 1100 results").waitFor();
  // Counts the rows that exist in the page, which must stay far below the number found.
  const drawn = await manager.getByRole("treeitem").count();
  assert.ok(drawn < 100, `${drawn} rows are drawn`);
  // Scrolls far down first. The next search has to begin at the top, as the row of folder-0 is
  // drawn only near there.
  await manager.locator(".connection-tree").evaluate((tree) => tree.scrollTo(0, 9000));
  await search.fill("server");
  await rowOf(manager, "folder-0").waitFor(); // at the top again
  // Both words must match. Many names contain "r-99", but "server-999" leaves a single connection,
  // shown beneath its folder.
  await search.fill("r-99 server-999");
  await shows(manager, "folder-99 .server-999");

  // Beyond what was drawn at first, for the keyboard and for something that is being dragged.
  await search.fill("");
  await rowOf(manager, "folder-0").focus();
  // Each Tab moves one row on, so sixty of them lead from folder-0 to folder-60. Rows have to be
  // drawn as the focus nears them.
  for (let count = 0; count < 60; count++) await page.keyboard.press("Tab");
  await isFocused(rowOf(manager, "folder-60"));
  await rowOf(manager, "folder-60").hover();
  await page.mouse.down();
  await page.mouse.move(500, 400, { steps: 3 });
  // Scrolls back while folder-60 is held. Its own row is now far outside the part that is drawn,
  // and the drag has to survive that.
  await manager.locator(".connection-tree").evaluate((tree) => tree.scrollTo(0, 0));
  await rowOf(manager, "folder-2").waitFor();
  const place = await rowOf(manager, "folder-2").boundingBox();
  assert.ok(place);
  // Both moves stay near the upper edge of folder-2, so the drop goes before it. After folder-0
  // and folder-1 that is place 2, the `sortOrder` awaited below.
  await page.mouse.move(place.x + 50, place.y + 4);
  await page.mouse.move(place.x + 50, place.y + 2);
  await page.mouse.up();
  await waitUntil(async () => (await store.getFolders()).find(({ id }) => id === "folder-60")?.sortOrder === 2);
  assert.equal(await manager.locator(".is-held").count(), 0);
});

test("the manager takes the size it's given, within its window", async (t) => {
  const { page, manager } = await openManager(t, [], []);
  const size = async () => {
    const box = await manager.boundingBox();
    return box && [box.width, box.height];
  };
  assert.deepEqual(await size(), [720, 600]);
  const handle = manager.getByRole("separator", { name: "Resize connection manager" });
  await handle.focus();
  // An arrow key changes the size by 10, with Shift by 50: 720 + 50 is 770 in width, and 600 + 10
  // is 610 in height.
  await page.keyboard.press("Shift+ArrowRight");
  await page.keyboard.press("ArrowDown");
  assert.deepEqual(await size(), [770, 610]);
  // Twenty steps of 50 would lead from 770 to 1770, but the width stops at 1240, the most this
  // window allows.
  for (let count = 0; count < 20; count++) await page.keyboard.press("Shift+ArrowRight");
  assert.deepEqual(await size(), [1240, 610]);
  const dragTo = async (x: number, y: number) => {
    await handle.hover();
    await page.mouse.down();
    await page.mouse.move(x, y);
    await page.mouse.up();
  };
  // Dragging to the corner of the window would leave nothing of the dialog, so the smallest size
  // holds: 620 by 300.
  await dragTo(0, 0);
  assert.deepEqual(await size(), [620, 300]);
  // The corner follows the pointer.
  await dragTo(800, 500);
  await handle.hover({ position: { x: 8, y: 8 } });
  // The pointer was released at 800, 500 and the handle begins 8 before that in both directions,
  // so its point 8, 8 lies exactly under the pointer.
  const corner = await handle.boundingBox();
  assert.deepEqual([corner?.x, corner?.y], [792, 492]);

  // All of it stays in reach in a window that is too small for it.
  await page.setViewportSize({ width: 600, height: 400 });
  // The window is now narrower than the smallest width of 620. Playwright clicks just what it can
  // bring into view, so both clicks show that the buttons can still be reached.
  await manager.getByRole("button", { name: "Trash" }).click();
  await manager.getByRole("button", { name: "Close", exact: true }).click();
  await manager.waitFor({ state: "detached" });
});

test("a truncated name can be read in a tooltip, and a long one never covers the menu", async (t) => {
  // Eleven characters twenty times over make a name of 220, far too long for a row or a menu.
  const name = "production_".repeat(20);
  const { page, manager } = await openManager(t, [folder(name)], [server("web")]);
  await manager.getByText(name).hover();
  await page.getByRole("tooltip", { name }).waitFor();

  await rowOf(manager, "web").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Move to" }).hover();
  // The folder appears by its long name in the submenu of targets. The click on Delete that
  // follows would fail if that submenu lay over the entry.
  await page.getByRole("menuitem", { name }).waitFor();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await shows(manager, name);
});

test("a library or a trash that cannot be read is not shown as empty", async (t) => {
  // Sets up the core by itself, because `openManager` needs a store that can be read. Here the
  // reads fail from the start, even before the manager opens.
  const core = new StandInCore();
  core.settings.language = "en-US";
  const refuse = () => Promise.reject(new Error("EACCES"));
  Object.assign(core.handlers, { "store:get-connections": refuse, "store:get-connection-trash": refuse });
  const { page } = await openWorkbenchPage(t, { core });
  // The page behind the manager reads the connections too and has to give the reason as well.
  await page.getByRole("main").getByText("EACCES").waitFor();
  await page.getByRole("button", { name: "Connection Manager" }).first().click();
  const manager = page.getByRole("dialog");
  await manager.getByText("Failed to load connections: EACCES").waitFor();
  await manager.getByRole("button", { name: "Trash" }).click();
  await manager.getByText("Failed to load Trash: EACCES").waitFor();
});
