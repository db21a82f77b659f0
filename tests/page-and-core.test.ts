/*
 * Starts the application once on a prepared home and drives its page through the bridge, through
 * links and through fetches. The results are then looked up on the disk or in the record of opened
 * addresses. The subtests share this home and page and run one after the other, so what one of
 * them writes is still there for the next. Refused cases stand beside accepted ones, which pins a
 * limit from both sides.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import fs from "node:fs";
import path from "node:path";
import test from "node:test";
import { createHome, startApplication } from "./support/browser.ts";
import { waitUntil } from "./support/wait.ts";

const MIB = 1024 * 1024;

/** Stands in for the user's browser and mail program, and writes down what it is asked to open. */
function installOpener(home: string): () => string[] {
  const record = path.join(home, "opened");
  const applications = path.join(home, ".local/share/applications");
  fs.mkdirSync(applications, { recursive: true });
  // Made without recursive, so this throws if the home already has a .config. It has to run before
  // the application starts on that home.
  fs.mkdirSync(path.join(home, ".config"));
  // echo puts its arguments on one line, so each opened address adds one line, and the returned
  // function splits them again. Before the first one there is no record, and the list is empty.
  fs.writeFileSync(path.join(home, "opener"), `#!/bin/sh\necho "$@" >> "${record}"\n`, { mode: 0o755 });
  const entry = ["[Desktop Entry]", "Type=Application", "Name=Opener", `Exec=${home}/opener %u`, ""];
  fs.writeFileSync(path.join(applications, "opener.desktop"), entry.join("\n"));
  // file is registered too, so that a file link which got through would show up in the record.
  const schemes = ["https", "mailto", "file"].map((scheme) => `x-scheme-handler/${scheme}=opener.desktop`);
  fs.writeFileSync(path.join(home, ".config/mimeapps.list"), ["[Default Applications]", ...schemes, ""].join("\n"));
  return () => (fs.existsSync(record) ? fs.readFileSync(record, "utf8").trim().split("\n") : []);
}

test("a page reaches this computer through the bridge alone, and within its limits", async (t) => {
  const home = createHome(t);
  const openedOutside = installOpener(home);
  const application = await startApplication(t, { home });
  const page = await application.mainPage();
  const at = (name: string) => path.join(application.home, name);

  await t.test("text files up to 16 MiB cross whole, one byte more is refused", async () => {
    // In UTF-8 the byte order mark takes 3 bytes, 字 takes 3 and the full stop 1. So (16777216 - 3
    // - 1) / 3 = 5592404 signs fill the 16 MiB exactly, and the string is 5592406 characters long.
    const text = `\uFEFF${"字".repeat((16 * MIB - 3 - 1) / 3)}.`;
    fs.writeFileSync(at("largest.txt"), text);
    fs.writeFileSync(at("too-large.txt"), `${text}.`);
    assert.equal(fs.statSync(at("largest.txt")).size, 16 * MIB);
    const read = (file: string) =>
      page.evaluate(async (name) => {
        // A summary goes back instead of the whole text. Its pattern also covers the middle, where
        // a character broken on the way would show.
        const received = await window.zyravik.system.readTextFile(name);
        return [received.length, received.slice(0, 2), received.at(-1), /^.字+.$/.test(received)];
      }, file);
    assert.deepEqual(await read(at("largest.txt")), [text.length, "\uFEFF字", ".", true]);
    await assert.rejects(read(at("too-large.txt")), /Text file exceeds the 16 MB limit/);
    // This device reports a size of 0 and never ends, so looking at the size beforehand is not
    // enough.
    await assert.rejects(read("/dev/zero"), /Text file exceeds the 16 MB limit/);
    await assert.rejects(read(at("missing.txt")), /'system:read-text-file': ENOENT/);
  });

  await t.test("a written file replaces the old one whole, behind its link and with its rights", async () => {
    // The limit counts UTF-16 units, not bytes. The emoji has 2 units and 4 bytes, hence count / 2
    // repeats: 16 Mi units are accepted and become 32 MiB on the disk.
    const write = (file: string, length: number) =>
      page.evaluate(
        ([name, count]) => window.zyravik.system.writeTextFile(name as string, "😀".repeat(Number(count) / 2)),
        [file, length],
      );
    fs.writeFileSync(at("backup.json"), "old", { mode: 0o600 });
    // Copying the mode bits to a new file would lose this named entry, so the whole access list is
    // compared.
    execFileSync("setfacl", ["-m", "u:daemon:r,g::-", at("backup.json")]);
    const rights = () => String(execFileSync("getfacl", ["-cp", at("backup.json")]));
    const before = rights();
    fs.symlinkSync("backup.json", at("link.json"));
    await write(at("link.json"), 16 * MIB);
    assert.ok(fs.readFileSync(at("backup.json"), "utf8") === "😀".repeat(8 * MIB));
    // Renaming a new file onto the given path would have put a plain file in the link's place.
    assert.ok(fs.lstatSync(at("link.json")).isSymbolicLink());
    assert.equal(rights(), before);
    await assert.rejects(write(at("backup.json"), 16 * MIB + 2), /'system:write-text-file': Too long/);
    // The refused write has left the earlier 32 MiB as they were.
    assert.equal(fs.statSync(at("backup.json")).size, 32 * MIB);
    await write(at("new.txt"), 0);
    assert.equal(fs.readFileSync(at("new.txt"), "utf8"), "");
    assert.equal(fs.statSync(at("new.txt")).mode & 0o777, 0o600);
    // Caught inside the page, where the error still has its sentence: a template and the value for
    // its gap. The user running this must have no right to write in /etc.
    const refusal = await page.evaluate(() =>
      window.zyravik.system.writeTextFile("/etc/backup.json", "").catch(({ sentence }) => sentence),
    );
    assert.deepEqual(refusal, ["在本机上没有权限访问: {}", "/etc/backup.json"]);
  });

  await t.test("links open with the system's programs, and the page stays", async () => {
    const follow = (address: string) => page.evaluate((target) => void window.open(target), address);
    // There is nothing to wait for when a link does nothing. It goes first, so that opening it
    // would upset the list compared below.
    await follow("file:///etc/passwd");
    await follow("https://example.org/a?b=1&c=2");
    await waitUntil(() => openedOutside().length === 1);
    await follow("mailto:someone@example.org");
    await waitUntil(() => openedOutside().length === 2);
    await page.evaluate(() => location.assign("https://example.org/moved"));
    await waitUntil(() => openedOutside().length === 3);
    assert.deepEqual(openedOutside(), [
      "https://example.org/a?b=1&c=2",
      "mailto:someone@example.org",
      "https://example.org/moved",
    ]);
    assert.equal(await page.evaluate(() => location.origin), "https://zyravik.localhost");
  });

  await t.test("the session of another window stays out of reach", async () => {
    const call = page.evaluate(() => window.zyravik.ssh.exec("b7a1f7b0-0000-4000-8000-000000000000", "id"));
    await assert.rejects(call, /'ssh:exec': Session is not owned by this window/);
  });

  await t.test("pages load their own files and the pictures they may see", async () => {
    const policy = await page.evaluate(async () => (await fetch("/")).headers.get("Content-Security-Policy"));
    // The port is not known beforehand and is taken from the policy itself. Without a match the
    // expected text contains undefined, and the comparison fails.
    const streams = policy?.match(/http:\/\/\*\.localhost:\d+/)?.[0];
    assert.equal(
      policy,
      "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; worker-src 'self' blob:; " +
        "img-src 'self' data: blob: zyravik-local:; media-src 'self'; font-src 'self' data:; " +
        `connect-src 'self'; frame-src 'self' ${streams}; object-src 'none';`,
    );
    const folder = await page.evaluate(() => window.zyravik.system.getBgPath());
    const loads = (file: string) =>
      page.evaluate(
        (address) =>
          new Promise<boolean>((resolve) => {
            const picture = new Image();
            picture.onload = () => resolve(true);
            picture.onerror = () => resolve(false);
            picture.src = address;
          }),
        `zyravik-local:///${file.split("/").map(encodeURIComponent).join("/")}`,
      );
    const pictures = path.resolve(import.meta.dirname, "../resources/bg");
    const [picture] = fs.readdirSync(pictures);
    assert.ok(picture);
    // The same bytes load from one folder and not from the other, so the refusal depends on the
    // place and not on the picture.
    fs.copyFileSync(path.join(pictures, picture), at("private.jpg"));
    assert.equal(await loads(path.join(folder, picture)), true);
    assert.equal(await loads(at("private.jpg")), false);
    // URL parsing turns this into /package.json before the request is sent.
    assert.equal(await page.evaluate(async () => (await fetch("/../package.json")).status), 404);
  });
});
