/*
 * Opens files of a server in the file panel, as text in an editor or as media in frames, and
 * checks what becomes of them under trouble: lost links, changes by others, slow parsers, a failed
 * window, endless drawings. browse prepares each test with its own server, tree and application.
 * The returned root is also a path on this computer, so the tests change and read the server's
 * files directly. Since the application works meanwhile, they wait for a visible sign or for the
 * file's content before the next step.
 */
import assert from "node:assert/strict";
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import test, { type TestContext } from "node:test";
import type { Locator } from "playwright-core";
import { profileIn, startApplication } from "./support/browser.ts";
import { type Tree, writeTree } from "./support/remote-tree.ts";
import { silentWav } from "./support/silent-wav.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

/** The application, connected to a server, with its file panel in a directory that holds the tree. */
async function browse(t: TestContext, tree: Tree) {
  const server = await startSshServer(t);
  const root = writeTree(server, "site", tree);
  const application = await startApplication(t);
  const page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
  await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), server.connection({ name: "shop" }));
  for (const name of ["新建标签", "连接 shop"]) await page.getByRole("button", { name }).click();
  await page
    .locator(".xterm-rows:visible")
    .getByText(/^tester\$/)
    .waitFor();
  // The keys go to the terminal, which has the focus after connecting. The file panel then follows
  // the shell into the folder.
  await page.keyboard.type(`cd ${root}\n`);
  // Returns after the double-click and not when the document is there, so callers wait for what
  // they expect to see.
  const open = (name: string) => page.locator(".file-list").getByText(name, { exact: true }).dblclick();
  return { application, server, root, page, open };
}

test("an edit outlasts a hidden panel, a lost link and every close, and is saved as the file was written", async (t) => {
  const { server, root, page, open } = await browse(t, { "app.conf": "port=80\r\nhost=a\r\nmode=dev\n" });
  const editor = page.getByRole("textbox", { name: "app.conf" });
  const mark = page.getByRole("tab", { name: "app.conf" }).getByText("●");
  const cancelQuestion = async (name: string) => {
    await page.getByRole("dialog", { name }).getByRole("button", { name: "取消" }).click();
  };
  await open("app.conf");
  await page.locator(".cm-focused").waitFor();
  await page.keyboard.type("x");
  await mark.waitFor();
  await page.keyboard.press("Control+e");
  await editor.waitFor({ state: "detached" });
  await page.keyboard.press("Control+e");
  await editor.focus();
  // The undo history has to outlast the hidden panel: this takes back the x typed before it was
  // hidden. The mark goes, because the text is the saved one again.
  await page.keyboard.press("Control+z");
  await mark.waitFor({ state: "detached" });

  await page.keyboard.press("Control+h");
  await page.getByRole("textbox", { name: "查找" }).fill("80");
  // The panel has to push the text down and not cover it, so the first line must begin at or below
  // the panel's lower edge.
  await waitUntil(async () => {
    const panel = await page.locator(".cm-panels-top").boundingBox();
    const firstLine = await page.locator(".cm-line").first().boundingBox();
    return panel && firstLine && firstLine.y >= panel.y + panel.height;
  });
  // 80 occurs once in the file, so the port becomes 8080 and nothing else changes.
  await page.getByRole("textbox", { name: "替换" }).fill("8080");
  await page.getByRole("button", { name: "全部替换" }).click();
  await page.keyboard.press("Control+e");
  await editor.waitFor({ state: "detached" });
  await server.stop();
  await page.keyboard.press("Control+e");
  await page.getByText("离线只读").waitFor();
  // None of these letters may enter the text. The comparison after the save would show them.
  await editor.pressSequentially("refused");
  await server.start();
  await page.keyboard.press("Control+Shift+T");
  await page.getByText("离线只读").waitFor({ state: "detached" });

  // The focus is in the terminal now, and closing still asks about the document. The questions for
  // the tab and for the quit follow, and each is cancelled so that the edit lives on.
  await page.locator(".xterm:visible").click();
  await page.keyboard.press("Control+w");
  await cancelQuestion("app.conf");
  await page.getByRole("tab", { name: "shop" }).getByRole("button", { name: "关闭标签" }).click();
  await cancelQuestion("未保存");
  // void lets evaluate return at once instead of waiting for a quit that is held up by the
  // question.
  await page.evaluate(() => void window.zyravik.window.requestAppQuit());
  await cancelQuestion("未保存");

  // The save now meets content that the editor has not seen, and asks before it overwrites.
  writeFileSync(`${root}/app.conf`, "changed by somebody else");
  await editor.focus();
  await page.keyboard.press("Control+s");
  await page.getByRole("button", { name: "覆盖" }).click();
  await mark.waitFor({ state: "detached" });
  // The line ends are still CRLF, as they were when the file was opened.
  assert.equal(readFileSync(`${root}/app.conf`, "utf8"), "port=8080\r\nhost=a\r\nmode=dev\n");
  // The buttons have gone, and the user types on.
  await page.keyboard.type("x");
  await mark.waitFor();
  await page.keyboard.press("Control+z");
  await mark.waitFor({ state: "detached" });
  // With no mark left nothing is asked: the document closes and the file list is back.
  await page.keyboard.press("Control+w");
  await page.locator(".file-list").waitFor();
});

test("an open document follows its folder when that is renamed in another session, and can be created again", async (t) => {
  const { root, page, open } = await browse(t, { "conf/app.conf": "port=80" });
  await page.locator(".xterm:visible").click();
  await page.keyboard.type("cd conf\n");
  await open("app.conf");
  await page.locator(".cm-focused").waitFor();
  await page.keyboard.type("#");
  await page.evaluate(async (root) => {
    // The renaming goes through a second session, so the one that holds the document is not the
    // one that asked for it.
    const { ssh, sftp, store } = window.zyravik;
    const [connection] = await store.getConnections();
    if (!connection) throw new Error("no connection");
    const connected = new Set<string>();
    // Listening starts before connecting, since the event may come before connect has returned the
    // id. The set keeps the ids until the loop can look for the right one.
    ssh.onConnected((id) => void connected.add(id));
    const id = await ssh.connect(connection);
    while (!connected.has(id)) await new Promise((resolve) => setTimeout(resolve, 50));
    await sftp.rename(id, `${root}/conf`, `${root}/settings`);
  }, root);
  await page.getByText(`${root}/settings/app.conf`, { exact: true }).waitFor();
  await page.keyboard.press("Control+s");
  const file = `${root}/settings/app.conf`;
  await waitUntil(() => readFileSync(file, "utf8") === "#port=80");

  rmSync(file);
  // The cursor still stands behind the first #, so the text becomes ##port=80.
  await page.keyboard.type("#");
  await page.keyboard.press("Control+s");
  const createAgain = page.getByRole("button", { name: "重新创建" });
  await createAgain.waitFor();
  // Nothing is left on the server to load, so that choice must not be offered.
  assert.equal(await page.getByRole("button", { name: "载入服务器内容" }).count(), 0);
  await createAgain.click();
  // existsSync comes first, because reading a file that is not there yet would throw instead of
  // letting the wait go on.
  await waitUntil(() => existsSync(file) && readFileSync(file, "utf8") === "##port=80");
});

test("a text that keeps its parser busy is shown plain, and the user types on meanwhile", async (t) => {
  // The time for such a list grows with the square of its depth.
  const nested = `${"- ".repeat(500_000)}x`;
  const { root, page, open } = await browse(t, { "nested.md": nested, "small.md": "# Title" });
  await open("nested.md");
  await page.locator(".cm-focused").waitFor();
  await page.getByRole("checkbox", { name: "自动换行" }).click();
  await page.locator(".cm-content").press("Control+Home");
  // After most other texts it would be no list, and soon parsed by a worker that begins late.
  await page.keyboard.type("> ");
  await page.keyboard.press("Control+s");
  // The typed sign and the save must get through without waiting for the parser.
  await waitUntil(() => readFileSync(`${root}/nested.md`, "utf8").startsWith("> - - "));
  await page.getByText("不作高亮").waitFor();

  await page.keyboard.press("Control+f");
  await page.getByRole("button", { name: "正则表达式" }).click();
  const field = page.getByRole("textbox", { name: "查找" });
  // The word no never occurs. From each of the 500,000 list marks the pattern runs to the end of
  // the list and back in vain, some 125 billion steps in all, so the search has to be given up.
  await field.fill("(- )+no");
  await field.press("Enter");
  await page.getByText("搜索耗时过长").waitFor();
  // A simple pattern must work after the abandoned one. The text begins with > - - and the match
  // covers columns 3 to 5, which leaves the cursor in column 6.
  await field.fill("- -");
  await field.press("Enter");
  await page.getByText("列 6").waitFor();
  await page.keyboard.press("Escape");
  await page.keyboard.press("Control+w");
  // The next document is highlighted again, so giving up on the slow text has not cost the parser
  // for others.
  await open("small.md");
  await page.locator(".cm-content .tok-heading").getByText("Title").waitFor();
  assert.equal(await page.getByText("不作高亮").count(), 0);
});

test("a right-click offers Cut, Copy and Paste where there is text, and never the browser's menu", async (t) => {
  const { root, page, open } = await browse(t, { "app.conf": "a\nb\n" });
  const choose = async (place: Locator, name: string) => {
    await place.click({ button: "right" });
    await page.getByRole("menuitem", { name }).click();
  };
  await open("app.conf");
  await page.locator(".cm-focused").waitFor();
  await page.keyboard.press("Control+a");
  const editor = page.getByRole("textbox", { name: "app.conf" });
  // The right-click must leave the selection alone. If it merely placed the cursor, the text would
  // not be cut.
  await choose(editor.getByText("a"), "剪切");
  await editor.getByText("a").waitFor({ state: "detached" });
  await page.keyboard.type("#");
  await choose(editor, "粘贴");
  await editor.getByText("#a").waitFor();
  await page.keyboard.press("Control+s");
  // The pasted text is the whole former selection, with both line breaks, behind the # typed into
  // the empty editor.
  await waitUntil(() => readFileSync(`${root}/app.conf`, "utf8") === "#a\nb\n");

  // This field ends when it loses the focus.
  await page.getByRole("button", { name: "路径", exact: true }).click();
  const field = page.getByRole("textbox", { name: "路径" });
  await field.clear();
  await choose(field, "粘贴");
  // The clipboard still holds a and b on lines of their own. A one-line field cannot keep the
  // breaks, and the expected value has one space between them and none at the end.
  await waitUntil(async () => (await field.inputValue()) === "a b");

  // dispatchEvent returns false when a listener has prevented the default action, which for this
  // event is the browser's menu.
  const isLeftToBrowser = await page.evaluate(() =>
    document.body.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true })),
  );
  assert.equal(isLeftToBrowser, false);
});

test("the error screen asks before a quit loses an edit, and its reload keeps it", async (t) => {
  const { root, page, open } = await browse(t, { "app.conf": "port=80" });
  await open("app.conf");
  await page.locator(".cm-focused").waitFor();
  await page.keyboard.type("#");
  // A dialog that cannot be drawn fails the whole window.
  await page.evaluate(() => {
    // Without bind the call would throw for lack of its document. From here on an input gets an
    // invalid tag name and throws, while other elements are made as before, among them those of
    // the error screen.
    const create = document.createElement.bind(document);
    document.createElement = (tag: string) => create(tag === "input" ? "not a tag" : tag);
  });
  await page.getByRole("button", { name: "查询此 IP" }).click();
  const reload = page.getByRole("button", { name: "重新加载" });
  await reload.waitFor();
  // The question about unsaved text must still appear, although the rest of the window has failed.
  await page.evaluate(() => void window.zyravik.window.requestAppQuit());
  await page.getByRole("dialog", { name: "未保存" }).getByRole("button", { name: "取消" }).click();

  // The new page has its own createElement again, so the editor can be drawn.
  await reload.click();
  const editor = page.getByRole("textbox", { name: "app.conf" });
  await editor.getByText("#port=80").waitFor();
  // The server still has the old text, so the edit was kept by the application and not saved on
  // the way.
  assert.equal(readFileSync(`${root}/app.conf`, "utf8"), "port=80");
  await editor.press("Control+s");
  await waitUntil(() => readFileSync(`${root}/app.conf`, "utf8") === "#port=80");
});

test("media show in frames, each with its own token, and no remote script runs", async (t) => {
  // Leaves a trace on the root element that can be looked up afterwards if the script has run.
  const script = `<script>document.documentElement.setAttribute("data-ran", "yes")</script>`;
  const { root, page, open } = await browse(t, {
    "logo.svg": `<svg xmlns="http://www.w3.org/2000/svg" width="37" height="20">${script}</svg>`,
    "page.pdf": `<!doctype html>${script}`,
    "broken.png": "no picture",
    "broken.mp4": "no film",
  });
  const card = page.locator(".media-card");
  // The broken files come first and are deleted, so that logo.svg and page.pdf are the only
  // neighbours left for the step from one to the other.
  for (const name of ["broken.png", "broken.mp4"]) {
    await open(name);
    await card.getByText("无法显示此文件").waitFor();
    await page.keyboard.press("Escape");
    rmSync(`${root}/${name}`);
    await page.keyboard.press("F5");
    await page.locator(".file-list").getByText(name).waitFor({ state: "detached" });
  }
  await open("logo.svg");
  // A frame without a size of its own is 300 pixels wide, so 37 means that it has taken the width
  // of the picture.
  await waitUntil(async () => (await card.locator("iframe").boundingBox())?.width === 37);
  const picture = new URL((await card.locator("iframe").getAttribute("src")) ?? "");

  // Set up before the click, since the answer may arrive before the click has returned.
  const answered = page.waitForResponse(/page\.pdf/);
  // With two files left there is a neighbour on one side only, so one of the buttons is enabled,
  // whatever the order of the list.
  await card.getByRole("button", { name: /[上下]一个/, disabled: false }).click();
  const response = await answered;
  // The file holds HTML with a script, but has to be announced as what its name says.
  assert.equal(response.headers()["content-type"], "application/pdf");
  assert.notEqual(new URL(response.url()).searchParams.get("token"), picture.searchParams.get("token"));

  // Where "Open image in new tab" would lead.
  const tab = await page.context().newPage();
  // Here the picture is the document of a tab and not the content of a frame. Its script would run
  // in this place if it were allowed to, and the attribute would not be null.
  await tab.goto(picture.href.replace("/view/", "/stream/"));
  assert.equal(await tab.locator("svg").getAttribute("data-ran"), null);
});

test("nothing of a previewed file stays on this computer", async (t) => {
  const secret = "only-on-the-server";
  // The secret is in both names, and for the picture in the content too, so stored addresses would
  // be found as well as a stored body.
  const { application, page, open } = await browse(t, {
    [`${secret}.svg`]: `<svg xmlns="http://www.w3.org/2000/svg" width="37" height="20"><!-- ${secret} --></svg>`,
    [`${secret}.wav`]: silentWav(),
  });
  const frame = page.locator(".media-card iframe");
  await open(`${secret}.svg`);
  await waitUntil(async () => (await frame.boundingBox())?.width === 37);
  await page.keyboard.press("Escape");
  await open(`${secret}.wav`);
  const audio = frame.contentFrame().locator("audio");
  // A later part is asked for again, since the browser has kept nothing.
  await audio.evaluate((it: HTMLAudioElement) => {
    it.currentTime = 500;
  });
  await waitUntil(() => audio.evaluate((it: HTMLAudioElement) => !it.seeking && it.currentTime >= 500));
  // The exit is awaited, so that whatever the browser writes while it closes is on the disk before
  // the search.
  application.process.kill("SIGTERM");
  await application.exitCode;
  const profile = profileIn(application.home, false);
  // lstat does not follow links, so a link in the profile that leads nowhere is skipped instead of
  // throwing.
  const files = readdirSync(profile, { recursive: true, encoding: "utf8" }).filter((name) =>
    lstatSync(path.join(profile, name)).isFile(),
  );
  // latin1 makes one character of each byte, so binary files can be searched for the ASCII name as
  // well.
  assert.deepEqual(
    files.filter((name) => readFileSync(path.join(profile, name), "latin1").includes(secret)),
    [],
  );
});

/** One page whose drawing draws the next twelve times, and so on. */
function endlessPdf(): string {
  const form = "/Type/XObject/Subtype/Form/BBox[0 0 9 9]";
  const drawsNext = "/X Do ".repeat(12);
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 90 90]/Contents 4 0 R/Resources<</XObject<</X 5 0 R>>>>>>",
    ...Array.from({ length: 10 }, (_, level) => {
      const resources = `/Resources<</XObject<</X ${level + 5} 0 R>>>>`;
      return `<<${form}${resources}/Length ${drawsNext.length}>>\nstream\n${drawsNext}\nendstream`;
    }),
    `<<${form}/Length 17>>\nstream\n0 0 m 100 100 l S\nendstream`,
  ];
  // The numbers follow from the position in the array, so an object inserted in the middle would
  // shift all references behind it. There is no cross-reference table, which leaves the reader to
  // find the objects by itself.
  return `%PDF-1.4\n${objects.map((it, index) => `${index + 1} 0 obj\n${it}\nendobj\n`).join("")}trailer\n<</Root 1 0 R>>\n`;
}

test("a file that would take for ever to draw costs its preview, not the window", async (t) => {
  // The groups g1 to g9 each use the one before ten times, so g9 draws the path g0 a billion
  // times, from a file of a few kilobytes.
  const copies = Array.from({ length: 9 }, (_, level) => {
    const use = `<use href="#g${level}"/>`;
    return `<g id="g${level + 1}">${use.repeat(10)}</g>`;
  });
  const start = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30">';
  const { page, open } = await browse(t, {
    "bomb.svg": `${start}<defs><path id="g0" d="M0 0h9v9z"/>${copies.join("")}</defs><use href="#g9"/></svg>`,
    "bomb.pdf": endlessPdf(),
    "logo.svg": `${start}<path d="M0 0h9v9z"/></svg>`,
  });
  const card = page.locator(".media-card");
  for (const [index, name] of ["bomb.svg", "bomb.pdf"].entries()) {
    await open(name);
    await card.locator("iframe").waitFor();
    await page.locator(".xterm:visible").click();
    // Typed while the preview is busy. The result is not part of the typed line, and the index
    // makes it 42 for the first file and 43 for the second, so the second wait is not met by the
    // output of the first.
    await page.keyboard.type(`echo $((6 * 7 + ${index}))\n`);
    await page
      .locator(".xterm-rows:visible")
      .getByText(`${42 + index}`, { exact: true })
      .waitFor();
    await card.getByText("预览已停止").waitFor();
  }
  // After two stopped previews a harmless picture must still be shown, at its own width of 40.
  await open("logo.svg");
  await waitUntil(async () => (await card.locator("iframe").boundingBox())?.width === 40);
});
