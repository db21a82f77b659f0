/*
 * Runs the desktop features that hand their work to programs of the system: pickers, error boxes,
 * the file manager, the trash, shortcuts and desktop entries. `standIn` supplies substitutes for
 * the programs of a chosen platform, with a given output or exit code, and returns a function that
 * gives the arguments and environment of a program's last call. Most assertions compare that call,
 * so the commands for Windows and macOS are checked without those systems. The tests share
 * `process.env`, so each one prepares its own variables before it calls the code.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { EventEmitter } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import { pathToFileURL } from "node:url";
import { createHome } from "../tests/support/browser.ts";
import { standIn } from "../tests/support/stand-in-programs.ts";
import { waitUntil } from "../tests/support/wait.ts";
import { createDesktopShortcut, describeWindowsToDesktop, desktopEntry } from "./desktop-entries.ts";
import { pickFile, pickFiles, pickFolder, pickSavePath } from "./dialogs/pickers.ts";
import { showErrorBox } from "./system-boxes.ts";
import { openFile, showInFolder, trashItem } from "./system-files.ts";
import { type AppWindow, WINDOW_CLASS } from "./types.ts";

/**
 * The name holds characters that a shell or PowerShell would interpret, so it shows whether a text
 * leaks into a script.
 */
const FILTERS = [{ name: "Keys; $(x)", extensions: ["pem", "ppk"] }];
/**
 * Words that must be among the arguments of each picker. The lists for Windows are empty because
 * its texts travel in environment variables. On Linux, "pem" becomes `*.[pP][eE][mM]`, which also
 * matches "KEY.PEM".
 */
const PICKER_CASES = {
  linux: {
    program: "zenity",
    file: ["--file-selection", "--title=选择密钥", "--file-filter=Keys; $(x) | *.[pP][eE][mM] *.[pP][pP][kK]"],
    folder: ["--directory"],
    save: ["--save", "--filename=/tmp/名 backup.json"],
  },
  darwin: { program: "osascript", file: ["pem,ppk"], folder: [], save: ["/tmp", "名 backup.json"] },
  win32: { program: "powershell.exe", file: [], folder: [], save: [] },
} as const;

for (const [platform, { program, ...expected }] of Object.entries(PICKER_CASES)) {
  test(`the pickers of ${platform} ask the system's own`, async (t) => {
    // Only the final newline belongs to the program's output. The space and the Chinese characters
    // are part of the path.
    const lastCall = standIn(t, platform as NodeJS.Platform, { [program]: { output: "/home/某人/a b\n" } });
    const options = { title: "选择密钥", filters: FILTERS };
    for (const [picker, pick] of Object.entries({
      file: () => pickFile(options),
      folder: () => pickFolder(),
      save: () => pickSavePath({ ...options, defaultPath: "/tmp/名 backup.json" }),
    })) {
      // A name that was typed without an extension gets the first one.
      assert.equal(await pick(), picker === "save" ? "/home/某人/a b.pem" : "/home/某人/a b");
      const { args, environment } = lastCall(program);
      // Whole arguments are compared, in any order, and further ones are allowed.
      for (const word of expected[picker as keyof typeof expected]) assert.ok(args.includes(word), args.join("\n"));
      if (platform !== "win32") continue;
      // Texts that a user or a page can choose must not become part of the script.
      assert.doesNotMatch(args.join(), /\$\(x\)|backup/);
      // `pickFolder` is called without options, so it has no filter to pass on.
      if (picker !== "folder") assert.equal(environment.PICK_FILTER, "Keys; $(x)|*.pem;*.ppk");
      if (picker === "save") assert.equal(environment.PICK_NAME, "名 backup.json");
    }
    standIn(t, platform as NodeJS.Platform, { [program]: { code: 1 } });
    assert.equal(await pickFile(), null, "the user cancels");
  });
}

test("a picker ends with its window, and when that opens another one", async (t) => {
  standIn(t, "linux", { zenity: {} });
  // This program would answer only after a minute, so the results below can only come from ending
  // it early. `PATH` is used as a single directory here, which is why `standIn` has to run first.
  writeFileSync(
    path.join(process.env.PATH ?? "", "zenity"),
    `#!${process.execPath}\nsetTimeout(console.log, 60_000, "/late")`,
  );
  const events = new EventEmitter();
  // `events.on` returns the emitter, so this yields a function that removes exactly this listener
  // again.
  const on = (name: string, listener: () => void) => events.on(name, listener).off.bind(events, name, listener);
  const owner = { on, stayBelow() {} } as unknown as AppWindow;
  const hidden = pickFile({ owner });
  const picking = pickFolder({ owner });
  // Awaited before "closed" is emitted, so it is the second picker of the same owner that ends the
  // first one, not the closing window.
  assert.equal(await hidden, null);
  events.emit("closed");
  assert.equal(await picking, null);
});

test("several files can be chosen, whatever their names", async (t) => {
  // Joined with "//", the second path follows as "///home/某人/two", so splitting must leave it its
  // own leading slash. The newline inside the first name must not separate files.
  const names = ["/home/a b/line\nbreak", "/home/某人/two"];
  standIn(t, "linux", { zenity: { output: `${names.join("//")}\n` } });
  assert.deepEqual(await pickFiles(), names);
  standIn(t, "linux", { zenity: { code: 1 } });
  assert.deepEqual(await pickFiles(), []);
});

test("each kind of picker begins where it was last used, and has nothing selected", async (t) => {
  const home = createHome(t);
  const { HOME } = process.env;
  t.after(() => Object.assign(process.env, { HOME }));
  process.env.HOME = home;
  for (const folder of [".ssh", "pictures"]) mkdirSync(path.join(home, folder));
  const [keys, uploads] = [{ title: "Keys", startFolder: ".ssh" }, { title: "Uploads" }];
  // Each call picks the same file in "pictures", so that folder becomes the last used one for
  // whichever kind asked.
  const lastCall = standIn(t, "linux", { zenity: { output: `${home}/pictures/cat.png\n` } });
  // The folder is passed as the parent of a file name. That file must not exist, or the dialog
  // would begin with it selected.
  const beginsIn = (folder: string) => {
    const place = lastCall("zenity").args.find((word) => word.startsWith("--filename=")) ?? "";
    assert.equal(path.dirname(place.slice("--filename=".length)), path.join(home, folder));
    assert.equal(existsSync(place.slice("--filename=".length)), false);
  };
  await pickFiles(uploads);
  beginsIn("");
  // The uploads have already moved on to "pictures", but the keys still begin in their own
  // `startFolder`.
  await pickFile(keys);
  beginsIn(".ssh");
  await pickFiles(uploads);
  beginsIn("pictures");
  // A remembered folder that is gone must not be used again. The picker falls back to the home
  // directory.
  rmSync(path.join(home, "pictures"), { recursive: true });
  await pickFiles(uploads);
  beginsIn("");
});

test("without a picker the failure names what to install", async (t) => {
  standIn(t, "linux", {});
  // `pickFiles` reports a missing picker as null, unlike the empty list for a cancelled one, while
  // `pickFile` rejects.
  assert.equal(await pickFiles(), null);
  await assert.rejects(pickFile(), /zenity, kdialog/);
});

test("an item is shown in the system's file manager", async (t) => {
  const item = "/tmp/名, $x";
  for (const [platform, program, argument] of [
    ["linux", "dbus-send", `array:string:${pathToFileURL(item).href.replace(",", "%2C")}`],
    ["darwin", "open", item],
    ["win32", "explorer.exe", `/select,${item}`],
  ] as const) {
    const lastCall = standIn(t, platform, { [program]: {} });
    await showInFolder(item);
    assert.ok(lastCall(program).args.includes(argument));
  }
});

test("a failure to start is shown in a box, and always printed in the terminal", async (t) => {
  const errors = t.mock.method(console, "error", () => {});
  for (const [platform, program] of [
    ["linux", "kdialog"],
    ["darwin", "osascript"],
    ["win32", "powershell.exe"],
  ] as const) {
    const lastCall = standIn(t, platform, { [program]: {} });
    await showErrorBox("无法启动", "line 1\n'; rm");
    const { args, environment } = lastCall(program);
    const said = platform === "win32" ? [environment.BOX_TITLE, environment.BOX_TEXT] : args;
    assert.ok(said.includes("无法启动") && said.includes("line 1\n'; rm"));
  }
  standIn(t, "linux", {});
  await showErrorBox("无法启动", "no program for boxes");
  // Three platforms and the case without a program make four. The count has to come before the
  // next box, which prints once more.
  assert.equal(errors.mock.callCount(), 4);

  const lastCall = standIn(t, "linux", { kdialog: {} });
  // Covers the three ways to wrap: between words, between Chinese characters at two columns each
  // (38 fill a line of 76), and inside a word of 141 characters, which has to be split.
  const text = `${"some words and ".repeat(20)}${"没有空格的句子".repeat(20)}/${"folder/".repeat(20)}`;
  await showErrorBox("无法启动", text);
  const lines = lastCall("kdialog").args.at(-1)?.split("\n") ?? [];
  // Wrapping may turn spaces into line breaks, but must not lose or reorder anything else.
  assert.equal(lines.join("").replaceAll(" ", ""), text.replaceAll(" ", ""));
  assert.ok(
    lines.every((line) => line.length <= 76),
    "no line makes the box wider than the screen",
  );
});

test("files go to the trash, from where they can be taken back", async (t) => {
  const home = createHome(t);
  const { HOME, XDG_DATA_HOME } = process.env;
  t.after(() => Object.assign(process.env, { HOME, XDG_DATA_HOME }));
  Object.assign(process.env, { HOME: home, XDG_DATA_HOME: path.join(home, "share") });
  // Read as a glob pattern, `[a]` would stand for the letter "a" and the file would not match its
  // own name. `trashItem` has to take the name literally.
  const item = path.join(home, "[a] *名.json");
  writeFileSync(item, "content");
  writeFileSync(path.join(home, "a name.json"), "another");
  await trashItem(item);
  assert.equal(existsSync(item), false);
  assert.equal(existsSync(path.join(home, "a name.json")), true);
  // The trash may choose its own layout and name, so the file is searched for below a "files"
  // folder. Its content proves that it was moved, not deleted.
  const trashed = readdirSync(home, { recursive: true, encoding: "utf8" }).find((name) => /files\/.*/.test(name));
  assert.equal(readFileSync(path.join(home, trashed ?? ""), "utf8"), "content");
  await assert.rejects(trashItem(item), { code: "ENOENT" });
});

test("opening a file that no program can open fails", async (t) => {
  const home = createHome(t);
  const file = path.join(home, "some.unknown-type");
  writeFileSync(file, "\0\x01");
  await assert.rejects(openFile(path.join(home, "missing")), { code: "ENOENT" });
  standIn(t, "linux", {}); // nothing to open a file with
  // The file exists, so `lstat` passes and the failure has to come from the attempt to open it.
  await assert.rejects(openFile(file));
});

test("a shortcut on the desktop starts the program wherever it lies", async (t) => {
  const home = createHome(t);
  // Makes the temporary home the desktop folder, so the shortcut is written there.
  standIn(t, "linux", { "xdg-user-dir": { output: `${home}\n` } });
  await createDesktopShortcut();
  const file = path.join(home, "Zyravik.desktop");
  await waitUntil(() => existsSync(file));
  assert.match(readFileSync(file, "utf8"), /^Exec=".+"$/m);
  // Two layers of escaping apply. Quoting puts a backslash before each quote and dollar sign, and
  // escaping the value doubles it, so the file holds two. A percent sign is doubled because a
  // single one would begin a field code.
  assert.match(desktopEntry(['/opt/100% "my" $a/zyravik']), /^Exec="\/opt\/100%% \\\\"my\\\\" \\\\\$a\/zyravik"$/m);

  const lastCall = standIn(t, "win32", { "powershell.exe": {} });
  await createDesktopShortcut();
  assert.ok(lastCall("powershell.exe").environment.LINK_TARGET);
});

test("Linux desktops know the name and the icon of the windows, and show no menu entry", async (t) => {
  const home = createHome(t);
  const { XDG_DATA_HOME } = process.env;
  t.after(() => Object.assign(process.env, { XDG_DATA_HOME }));
  process.env.XDG_DATA_HOME = home;
  await describeWindowsToDesktop();
  // Asks GIO, which finds the entry by its name below `XDG_DATA_HOME`. The child process inherits
  // that variable, so it has to be set before.
  const program = `
from gi.repository import Gio
entry = Gio.DesktopAppInfo.new("${WINDOW_CLASS}.desktop")
print(entry.get_name(), entry.get_icon().to_string(), entry.should_show(), sep="\\n")`;
  const [name, icon = "", isInMenu] = execFileSync("/usr/bin/python3", ["-c", program], { encoding: "utf8" }).split(
    "\n",
  );
  // Python prints the boolean as the word "False", hence the string.
  assert.deepEqual([name, existsSync(icon), isInMenu], ["Zyravik", true, "False"]);
});
