import assert from "node:assert/strict";
import test from "node:test";
import { waitForNotice } from "../../tests/support/notices.ts";
import { openTabs } from "../../tests/support/open-tabs.ts";
import { openQuickCommandPanel, quickCommand } from "../../tests/support/quick-commands.ts";
import { StandInCore } from "../../tests/support/stand-in-core.ts";
import { waitUntil } from "../../tests/support/wait.ts";

test("a command goes to the session with what its connection says put in", async (t) => {
  // Each pair holds a command and what should be sent for it. A name counts only as a whole:
  // `$host.log` is filled in, `$host_a` and `$hostname` are not. A variable that the command sets
  // itself, by `for`, `read` or an assignment, is left to the shell, while `--port=` is no
  // assignment and `export host=$host` still takes the outer value. The user name contains `$&`,
  // which a JavaScript replacement string would expand to the matched text, so it shows that
  // values go in literally.
  const texts = [
    ["ssh -p $port -l $user $host", "ssh -p 2222 -l ad$&min web.test"],
    ["ls $hostname $HOST $host.log $host_a", "ls $hostname $HOST web.test.log $host_a"],
    // biome-ignore lint/suspicious/noTemplateCurlyInString: the text of a command
    ["echo ${host}name ${port}x\nnext $portx", "echo web.testname 2222x\nnext $portx"],
    ["for host in a b; do ssh -p $port $host; done", "for host in a b; do ssh -p 2222 $host; done"],
    [
      "cat names | while read -r user x; do id $user@$host; done",
      "cat names | while read -r user x; do id $user@web.test; done",
    ],
    ["port=80; nc $host $port", "port=80; nc web.test $port"],
    ["export host=$host && nc --port=$port", "export host=web.test && nc --port=2222"],
  ] as const;
  const commands = texts.map(([text], index) => quickCommand(`${index}`, "a", { command: text }));
  const { core, page, button, choose, sent } = await openQuickCommandPanel(t, { commands, groups: ["a"] });
  // Echoes the text like a terminal would, with each line break as a carriage return and a line
  // feed.
  core.handlers["ssh:write"] = (sessionId: string, text: string) =>
    core.emit("ssh:data", sessionId, text.replaceAll(/[\r\n]/g, "\r\n"));
  for (const [index, { name }] of commands.entries()) {
    await button(name).click();
    // Waits for each command to reach the history before the next click, so that the order of the
    // texts is fixed.
    await waitUntil(() => core.history.length === index + 1);
  }
  assert.deepEqual(
    await sent(texts.length),
    texts.map(([, text]) => ["web", `${text}\r`]),
  );
  // The history keeps the text with the values filled in, without the closing carriage return.
  assert.deepEqual(
    core.history.map(({ cmd }) => cmd),
    texts.map(([, text]) => text),
  );
  // The answer can be typed at once.
  await page.keyboard.type("y");
  assert.deepEqual((await sent(texts.length + 1)).at(-1), ["web", "y"]);

  // Nor does what is typed after a look into its menu run a command.
  await choose(button("0"), "Copy command text");
  await waitForNotice(page, "Command copied");
  // Space would press the button of command "0" if closing the menu had given it the focus.
  await page.keyboard.press("Space");
  await button("1").click();
  const timesSent = (start: string) =>
    core.callsOf("ssh:write").filter(([, text]) => String(text).startsWith(start)).length;
  // Only command "1" starts with "ls", and its second run comes after the key press. Once it is
  // seen, an unwanted second "ssh" would have been recorded as well.
  await waitUntil(() => timesSent("ls") === 2);
  assert.equal(timesSent("ssh"), 1);
});

test("a session keeps its user name and port for commands when its connection is deleted", async (t) => {
  const commands = [quickCommand("clean", "a", { command: "ssh -p $port $host rm -r /home/$user/tmp" })];
  const { core, page, button, sent } = await openQuickCommandPanel(t, { commands, groups: ["a"] });
  core.connections = [];
  core.emit("store:changed", "connections");
  await page.getByRole("button", { name: "New tab" }).click();
  // This text shows that the page has taken in the deletion, so the command below cannot draw on
  // the old list of connections.
  await page.getByText("No connections yet").waitFor();
  await page.getByRole("tab", { name: "web" }).click();
  await button("clean").click();
  assert.deepEqual(await sent(1), [["web", "ssh -p 2222 web.test rm -r /home/ad$&min/tmp\r"]]);
});

test("a command that another window has corrected runs in its new form, beside what was changed here", async (t) => {
  const old = quickCommand("clean", "a", { command: "echo rm -rf /old" });
  const oldWithValue = quickCommand("ask", "a", { command: "echo old $what", parameters: ["what"] });
  const { core, page, button, choose, sent, stored, shows } = await openQuickCommandPanel(t, {
    commands: [old, oldWithValue],
    groups: ["a"],
  });
  // Opens the parameter dialog while the command still has its old text.
  await button("ask").click();
  const question = page.getByRole("dialog");
  await question.getByRole("textbox", { name: "what" }).fill("value");
  const corrected = [
    { ...old, command: "echo rm -rf /new" },
    { ...oldWithValue, command: "echo new $what" },
    quickCommand("added", "a"),
  ];
  core.handlers["store:get-quick-cmds"] = () => corrected;
  core.emit("store:changed", "quickcmds");
  // The open dialog follows the corrected text, and the value typed before stays in its field.
  await question.getByText("echo new $what").waitFor();
  await question.getByRole("button", { name: "Execute" }).click();
  await shows("clean", "ask", "added");
  await button("clean").click();
  assert.deepEqual(await sent(2), [
    ["web", "echo new value\r"],
    ["web", "echo rm -rf /new\r"],
  ]);

  core.handlers["store:get-quick-cmds"] = () => stored().commands;
  await choose(button("added"), "Delete");
  // Makes the panel read the lists again right after the deletion. The deleted command must not
  // return, and the two others must stay.
  core.emit("store:changed", "quickcmds");
  await waitUntil(() => stored().commands.length === 2);
  await shows("clean", "ask");
});

test("sent to all sessions by a double click or a held Enter, a command reaches the connected ones once and says how many they were", async (t) => {
  const sessions = { one: "connected", two: "disconnected", three: "connected" } as const;
  const { page, button, sent } = await openQuickCommandPanel(t, {
    commands: [quickCommand("up", "a"), quickCommand("last", "a")],
    groups: ["a"],
    sessions,
  });
  await page.getByRole("tab", { name: "two" }).click();
  await button("up").click();
  // Tab "two" is disconnected, so sending to the current session only brings this notice.
  await waitForNotice(page, "Please connect to a server first");
  await page.getByLabel("Quick command target").click();
  // Two of the three sessions are connected, and only those are counted.
  await page.getByRole("option", { name: "All (2)" }).click();
  await page.getByRole("button", { name: "Switch", exact: true }).click();
  await button("up").dblclick();
  await waitForNotice(page, "Sent to 2 sessions");
  await button("up").focus();
  // Pressing a key again without releasing it counts as a repeat, as when the key is held down.
  // The five events must run the command once.
  for (let repeat = 0; repeat < 5; repeat += 1) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await button("last").click();
  // One round for the double click, one for the held Enter and one for "last", each to both
  // connected sessions, which makes six writes. "last" also marks the end: a surplus "up" would
  // stand before it and break the comparison.
  const sentToAll = ["up", "up", "last"].flatMap((name) => [
    ["one", `run ${name}\r`],
    ["three", `run ${name}\r`],
  ]);
  assert.deepEqual(await sent(sentToAll.length), sentToAll);
});

test("a command with parameters asks for them, also after it was renamed", async (t) => {
  // The parameter "old" does not occur in the text. After the edit its field is gone, though the
  // edit only changed the name.
  const find = quickCommand("find", "a", { command: "find $dir -name $what $dir", parameters: ["dir", "what", "old"] });
  const { page, button, choose, sent, stored } = await openQuickCommandPanel(t, { commands: [find], groups: ["a"] });
  await choose(button("find"), "Edit");
  await page.getByRole("textbox", { name: "Name" }).fill(" search ");
  await page.keyboard.press("Enter");
  await button("search").click();
  await page.getByRole("textbox", { name: "dir" }).fill("/tmp/$&");
  assert.equal(await page.getByRole("textbox", { name: "old" }).count(), 0);
  await page.getByRole("button", { name: "Execute" }).click();
  // `$dir` is filled in at both places and its `$&` stays as typed. `$what` was left blank and
  // becomes nothing, hence the two spaces. The new name has lost the spaces around it.
  assert.deepEqual(await sent(1), [["web", "find /tmp/$& -name  /tmp/$&\r"]]);
  await waitUntil(() => stored().commands[0]?.name === "search");
});

test("a command whose values were being typed when its tab left goes to no other server", async (t) => {
  const remove = quickCommand("remove", "a", { command: "rm $what", parameters: ["what"] });
  // The second connected session is the one that could wrongly receive the command once "web" is
  // gone.
  const { core, page, button } = await openQuickCommandPanel(t, {
    commands: [remove],
    groups: ["a"],
    sessions: { web: "connected", other: "connected" },
  });
  await button("remove").click();
  await page.getByRole("textbox", { name: "what" }).fill("*");
  const tab = { kind: "session", sourceWindowId: "main", sourceTabId: "web", sessionId: "web" } as const;
  // Tells the window that its tab "web" has been taken over elsewhere. The parameter dialog stays
  // open while the tab disappears.
  core.emit("system:external-tab-consumed", tab);
  await page.getByRole("tab", { name: "web" }).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Execute" }).click();
  await waitForNotice(page, "Please connect to a server first");
  assert.deepEqual(core.callsOf("ssh:write"), []);
});

test("from an empty panel to a command of one's own, by keyboard", async (t) => {
  const { page, tag, button, shows, sent, stored } = await openQuickCommandPanel(t, { commands: [] });
  await page.getByText("No commands").waitFor();
  await page.getByRole("button", { name: "Add Group" }).press("Enter");
  await page.keyboard.type("Servers");
  await page.keyboard.press("Enter");
  await tag("Servers").waitFor();
  // The locator matches only a focused button, so this also checks that the focus moves to "Add
  // Command" once the group exists.
  await page.locator("button:focus", { hasText: "Add Command" }).press("Enter");
  await page.getByText("Add Command → Servers").waitFor();
  await page.keyboard.type("Two lines");
  await page.keyboard.press("Enter"); // nothing happens without a text
  await page.keyboard.press("Escape");
  await page.getByText("Discard what you have entered?").waitFor();
  // The first Escape asked because a name had been typed. This one closes only the question, and
  // the dialog with the name remains.
  await page.keyboard.press("Escape");
  await page.getByText("Discard what you have entered?").waitFor({ state: "detached" });
  await page.keyboard.press("Tab");
  // The empty lines at the start and end are not sent, as the expected text below shows, while the
  // break between the two lines is kept.
  await page.keyboard.type("\ncd /srv\n$user\n");
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await shows("Two lines");
  await page.keyboard.press("Shift+Tab");
  await page.locator(":focus").press("Enter");
  assert.deepEqual(await sent(1), [["web", "cd /srv\nad$&min\r"]]);

  // Hidden before the delayed save, the panel still keeps what was changed last.
  await button("Two lines").press("ContextMenu");
  await page.getByRole("menuitem", { name: "Rename" }).press("Enter");
  await page.keyboard.type("Pair");
  await page.keyboard.press("Enter");
  // The same button hides the panel and, further down, shows it again.
  await page.getByRole("button", { name: "Commands", exact: true }).click();
  await waitUntil(() => stored().commands[0]?.name === "Pair");
  await page.getByRole("button", { name: "Commands", exact: true }).click();
  await shows("Pair");
});

test("commands stay in reach when their group is deleted", async (t) => {
  const { page, tag, choose, shows, stored } = await openQuickCommandPanel(t, {
    commands: [quickCommand("one", "a"), quickCommand("two", "b")],
    groups: ["a", "b"],
  });
  await shows("one");
  // The tag for ungrouped commands appears only when there are such commands.
  assert.equal(await tag("Ungrouped").count(), 0);
  await choose(tag("a"), "Delete Group");
  await page.getByText('Delete the group "a"? Its commands are kept.').waitFor();
  await page
    .getByRole("dialog")
    .getByRole("button", { name: /OK|Delete/ })
    .click();
  await tag("Ungrouped").click();
  await shows("one");
  await waitUntil(() => stored().groups.length === 1);
  // The command itself is kept and merely loses its group id.
  assert.equal(stored().commands[0]?.groupId, undefined);
});

test("Alt and the arrow keys move commands and groups, and the focus stays with them", async (t) => {
  const { page, button, tag, shows, stored } = await openQuickCommandPanel(t, {
    commands: [quickCommand("a1", "a"), quickCommand("b1", "b"), quickCommand("a2", "a")],
    groups: ["a", "b"],
  });
  await button("a1").focus();
  await page.keyboard.press("Alt+ArrowRight");
  // The order within the group counts: "a1" passes "a2" although "b1" lies between them in the
  // full list.
  await shows("a2", "a1");
  await page.keyboard.press("Alt+ArrowDown");
  // Down moves the command into the next group, at its end, and that group is now the one shown.
  await shows("b1", "a1");
  assert.equal(await page.locator(":focus").innerText(), "a1");
  await tag("a").focus();
  await page.keyboard.press("Alt+ArrowRight");
  await waitUntil(() => stored().groups[0]?.id === "b");
  assert.equal(await page.locator(":focus").innerText(), "a");

  await button("a1").press("ContextMenu");
  // The last entry of a command's menu is the one that deletes it.
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  await page.getByText('Delete the quick command "a1"?').waitFor();
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await shows("b1");
  // The focused button has vanished with its command, so the focus must land on "Add Command"
  // instead of being lost.
  await page
    .locator(":focus")
    .and(page.getByRole("button", { name: "Add Command" }))
    .waitFor();
});

test("lists that could not be read are never replaced", async (t) => {
  const core = new StandInCore();
  core.handlers["store:get-quick-cmds"] = () => {
    throw new Error("the disk is gone");
  };
  const { page } = await openTabs(t, { web: "connected" }, { core });
  await page.getByRole("button", { name: "Commands", exact: true }).click();
  await waitForNotice(page, "Failed to load quick commands: the disk is gone");
  // Hiding the panel is a moment at which waiting changes are saved at once, so it is here that a
  // wrong save would show.
  await page.getByRole("button", { name: "Commands", exact: true }).click();
  await page.getByText("Failed to load quick commands", { exact: true }).waitFor({ state: "detached" });
  assert.deepEqual(core.callsOf("store:save-quick-cmd-all"), []);
});

test("many groups leave room for the commands", async (t) => {
  const groups = Array.from({ length: 100 }, (_, index) => `production ${index}`);
  const { button, sent } = await openQuickCommandPanel(t, { commands: [quickCommand("uptime", groups[0])], groups });
  // A click needs the button to be visible and not covered, so it fails if the hundred tags leave
  // no room for the grid.
  await button("uptime").click();
  await sent(1);
});
