/*
 * Drives the desktop layer with a real browser on displays that the tests start, and checks what a
 * user or another program would notice: places of windows, keys, clicks, the clipboard, the
 * taskbar and the return of windows after a crash. Many tests begin with openWindow, which starts
 * a display and a desktop, loads the test page and returns a function that runs scripts in it.
 * Such a script travels as a message to the bridge in the page, and the next message that comes
 * back is taken as its result. Browser and window manager act in their own time, so effects are
 * awaited with waitUntil, or keys are repeated with pressUntil, before anything is asserted. The
 * tests change process.env, which they share, so they have to run one after another.
 */
import assert from "node:assert/strict";
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import http from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import test, { type TestContext } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium } from "playwright-core";
import { browserKiller, createHome, waitForMouseInput } from "../tests/support/browser.ts";
import { end, startDisplay, type TestDisplay } from "../tests/support/display.ts";
import { waitUntil } from "../tests/support/wait.ts";
import { createWatchedBrowser } from "../tests/support/watched-network.ts";
import { findBrowser } from "./browser/find-browser.ts";
import { startDesktop } from "./desktop.ts";
import { connectX11 } from "./display/x11-display.ts";
import { type AppWindow, type DesktopOptions, PAGE_ORIGIN, type WindowOptions } from "./types.ts";

// The windows must open on the displays that the tests start.
delete process.env.WAYLAND_DISPLAY;

/**
 * The test of the links picks them by their index from 0 to 3, so their order must stay. The first
 * three lead out of the application, the last one stays within it. Their fixed height gives a
 * click at 5 pixels from the corner a sure target.
 */
const PAGE = `<!doctype html><title>Test page</title>
  <style>a { display: block; height: 40px }</style><body>
  <a href="https://example.org/away">away</a>
  <a href="https://example.org/window" target="_blank">window</a>
  <a href="mailto:a@example.org">mail</a>
  <a href="/other?own">own</a>`;

/** A bridge that runs each message as a script in the page and sends back the result. */
const BRIDGE = `(port) => {
  port.onMessage = async (text) => port.send(JSON.stringify((await (0, eval)(text)) ?? null));
  globalThis.port = port;
}`;

/**
 * Besides the desktop's own options, this takes what the surroundings need. If display is given,
 * no other one is started, and hasWindowManager has no effect.
 */
interface DesktopTestOptions extends Partial<DesktopOptions> {
  hasWindowManager?: boolean;
  display?: TestDisplay;
}

/**
 * Completes when the browser runs and rejects if it cannot start, which the tests of an old
 * browser and of a dead Wayland display rely on. No window is open yet at the end.
 */
async function openDesktop(t: TestContext, { hasWindowManager, ...options }: DesktopTestOptions = {}) {
  const display = options.display ?? (await startDisplay(t, { hasWindowManager }));
  // Has to be set before startDesktop, which finds its display through the environment. It stays
  // set after the test, until another one replaces it.
  process.env.DISPLAY = display.name;
  const outside: string[] = [];
  // The test's options are spread last and so replace any of these defaults. A test that passes
  // its own profileDirectory can look into that folder afterwards.
  const desktop = startDesktop({
    profileDirectory: createHome(t),
    answerRequest: () => ({ status: 200, headers: { "Content-Type": "text/html" }, body: PAGE }),
    bridgeScript: BRIDGE,
    // The slash belongs to the comparison. Without it, a foreign address that merely begins with
    // the same characters as the origin would count as an own page.
    isOwnPage: (address) => address.startsWith(`${PAGE_ORIGIN}/`),
    openOutside: (address) => outside.push(address),
    ...options,
  });
  // Registered before the start is awaited, so that a desktop whose start fails is closed as well.
  t.after(() => desktop.close());
  await desktop.started;
  return { desktop, display, outside };
}

async function openWindow(t: TestContext, options: DesktopTestOptions & { window?: Partial<WindowOptions> } = {}) {
  const opened = await openDesktop(t, options);
  const window = await opened.desktop.createWindow({ title: "Test", width: 800, height: 600, ...options.window });
  // Listens before load is called. If ready came before load completes, a listener that is added
  // afterwards would miss it and the test would hang.
  const isReady = new Promise<void>((resolve) => window.on("ready", resolve));
  await window.load("/?first");
  await isReady;
  const run = runner(window);
  // A window ignores keys and clicks until its page is drawn.
  await run("new Promise(requestAnimationFrame)");
  return { ...opened, window, run };
}

/** Opens a window that Playwright can control as well. */
async function openDrivenWindow(t: TestContext) {
  // The test has to know the profile's directory, because the browser leaves the number of its
  // port there. Port 0 lets it choose a free one, and the first line of DevToolsActivePort names
  // it.
  const profileDirectory = createHome(t);
  const opened = await openWindow(t, { profileDirectory, devtoolsPort: 0 });
  const [port] = readFileSync(path.join(profileDirectory, "DevToolsActivePort"), "utf8").split("\n");
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  t.after(() => browser.close());
  // Playwright presents the profile of a browser that it has joined as the first context. Just one
  // window is open at this point, so the first page is the test page.
  const [page] = browser.contexts()[0]?.pages() ?? [];
  if (!page) throw new Error("No page is there");
  return { ...opened, page };
}

/** Presses the key until it has an effect, because a window may not have the keyboard focus at once. */
async function pressUntil(display: TestDisplay, key: string, condition: () => boolean | Promise<boolean>) {
  // Does nothing if the condition holds already. Otherwise each press is followed by up to 20
  // looks, 50 ms apart, so about a second passes before the next press. The key can arrive more
  // often than needed, which callers must tolerate. There is no limit here: the loop ends with the
  // condition.
  while (!(await condition())) {
    display.input("key", key);
    for (let look = 0; look < 20 && !(await condition()); look++) await sleep(50);
  }
}

/** Returns a function that runs a script in the page and returns its result. */
function runner(window: AppWindow) {
  // Takes whatever message comes next as the answer. Two calls must therefore not overlap, and a
  // page that sends messages of its own would be misread. A script without a result, such as one
  // that begins with void, is answered with null, so the promise settles all the same.
  return <Value = unknown>(script: string): Promise<Value> =>
    new Promise((resolve) => {
      // The listener is in place before the script is sent and removes itself at the first
      // message, so that later messages do not reach this call.
      const stop = window.on("message", (text) => {
        stop();
        resolve(JSON.parse(text));
      });
      window.send(script);
    });
}

for (const hasWindowManager of [true, false]) {
  const place = hasWindowManager ? "with a window manager" : "without a window manager";

  test(`a window opens at its size and place ${place}`, async (t) => {
    const options = { hasWindowManager, window: { width: 900, height: 650, position: { x: 120, y: 80 } } };
    const { window, run } = await openWindow(t, options);
    // Compares all four values at once as text, which relies on bounds giving x, y, width and
    // height in this order. It is polled because the window reaches its place some time after it
    // has opened.
    await waitUntil(async () => `${Object.values(await window.bounds())}` === "120,80,900,650");
    // Browsers offer a number of interfaces only to secure contexts, so the origin of the pages
    // has to count as one.
    assert.equal(await run("isSecureContext"), true);
    // The page draws its own buttons when the system draws no frame.
    await waitUntil(async () => (await run("innerHeight === outerHeight")) === !hasWindowManager);
  });
}

test("the system's close button asks, and the window stays until it is destroyed", async (t) => {
  const { window, display, run, desktop } = await openWindow(t);
  let questions = 0;
  let hasClosed = false;
  window.on("closeRequested", () => questions++);
  window.on("closed", () => {
    hasClosed = true;
  });
  await run("1");
  await window.focus();
  // One call can raise more than one question, since pressUntil may repeat the key. So the count
  // is compared with its value before the call instead of a fixed number.
  const askToClose = async () => {
    const before = questions;
    await pressUntil(display, "alt+F4", () => questions > before);
  };
  await askToClose();
  // The second round shows that a question to which nobody has reacted does not stand in the way
  // of the next one.
  await askToClose();
  assert.equal(await run("'still here'"), "still here");
  // Browsers do not ask a page that the user has not interacted with. A reloaded page has to be asked all the same.
  const before = questions;
  // The listener belongs to the reload and so has to be added before it. The ready event of the
  // first load has already passed.
  const isReady = new Promise<void>((resolve) => window.on("ready", resolve));
  await run("void location.reload()");
  await isReady;
  assert.equal(questions, before, "a reload is no close");
  await askToClose();

  // Unlike the key, destroy does not depend on an answer: the closed event follows, and the window
  // is gone from the list.
  window.destroy();
  await waitUntil(() => hasClosed);
  assert.equal(desktop.windows.length, 0);
});

test("messages keep their order in both directions, whatever their size", async (t) => {
  const { window, run } = await openWindow(t);
  // The page sends back each message. Long ones are split in both directions, which must not damage a character.
  await run("void (port.onMessage = (text) => port.send(text))");
  // Short texts stand between long ones on purpose of order: a text that is sent whole could
  // overtake the parts of the one before it. The index in front of each text makes every one of
  // them different.
  const sizes = [1, 200_000, 3, 65_536, 8_000_000, 0, 70_000, 5];
  // The pattern has five UTF-16 units: one for the Chinese character, two for the emoji, one for x
  // and one for half a pair, which toWellFormed replaces. Size 200,000 gives 40,000 repetitions,
  // size 3 gives one, and size 0 leaves just the index and the colon. A cut at a random place can
  // fall inside the emoji.
  const sent = sizes.map((size, index) => `${index}:${"汉😀x\ud83d".repeat(Math.ceil(size / 5))}`.toWellFormed());
  // No part of a long text may be run as code.
  for (const end of ["\r\n\r\u2028\u2029\0\u0085`\\", '*/}, "', '*\ufeff\0/}, "', "*", "/"])
    sent.push(`${end}${"x".repeat(5000)}${end}`);
  // With the eight texts by size and the five with special ends, this makes 513 messages.
  for (let index = 0; index < 500; index++) sent.push(`small ${index}`);
  const received: string[] = [];
  window.on("message", (text) => received.push(text));
  for (const text of sent) window.send(text);
  // Nothing has been awaited since the first send, so no reply can have been handled yet. The
  // longest text alone accounts for more than 8,000,000.
  assert.ok(window.unreadBytes > 8_000_000);
  await waitUntil(() => received.length === sent.length);
  // Asserts a boolean instead of comparing the arrays with deepEqual, so that a failure does not
  // print megabytes of text.
  assert.ok(received.every((text, index) => text === sent[index]));
  // Without an argument, caughtUp waits until nothing at all is unread, which the next line
  // confirms.
  await window.caughtUp();
  assert.equal(window.unreadBytes, 0);
});

test("what is meant for a document does not reach the one that follows it", async (t) => {
  const { window, run } = await openWindow(t);
  // The listener is added after openWindow has finished, so the first number recorded is that of
  // the reply to the reload below. This reply still comes from the former document.
  const documents: number[] = [];
  window.on("message", (_text, _senderUrl, documentId) => documents.push(documentId));
  const gone: number[] = [];
  window.on("documentGone", () => gone.push(documents.length));
  await run("void location.reload()");
  await waitUntil(() => gone.length === 1);
  const [former] = documents;
  // Addressed to the former document, so it has to be dropped. If it reached the new one, its
  // reply would come first, and the call below would return "late" instead of "next".
  window.send("port.send(JSON.stringify('late'))", former);
  assert.equal(await run("'next'"), "next");
  assert.notEqual(documents.at(-1), former);
});

test("a page that does not keep up holds back its sender", async (t) => {
  const { window, run } = await openWindow(t);
  // Replaces the handler that runs scripts, so run cannot be used after this. Each message now
  // keeps the page busy for 20 ms.
  const busy = "void (port.onMessage = () => { const end = Date.now() + 20; while (Date.now() < end); })";
  await run(busy);
  let sentMessages = 0;
  const flood = async () => {
    // A hundred texts of 100,000 characters make 10,000,000, ten times the limit below. The sender
    // therefore has to wait again and again, and the whole takes the page at least two seconds.
    for (; sentMessages < 100; sentMessages++) {
      window.send("x".repeat(100_000));
      // With an argument, caughtUp completes as soon as no more than that amount is unread, so the
      // sender can go on before the page is idle.
      await window.caughtUp(1_000_000);
      assert.ok(window.unreadBytes <= 1_000_000);
    }
  };
  await flood();
  // When a page is closed, its messages are dropped, so there is nothing to wait for.
  window.send("x".repeat(5_000_000));
  window.destroy();
  // Would hang if the 5,000,000 characters still counted as unread after the window is gone,
  // because no page is left to read them.
  await window.caughtUp();
});

test("a page cannot be left, and its links are opened outside", async (t) => {
  const { window, display, outside, run } = await openWindow(t, { window: { position: { x: 100, y: 100 } } });
  await waitUntil(async () => (await window.bounds()).x === 100);
  const click = async (link: number, ...keys: string[]) => {
    // A window that has just been placed may still miss a click, but not one that follows a move that it has noticed.
    await waitUntil(async () => {
      // The script ends with an array: the point to click, 5 pixels inside the link, and whether
      // the pointer is over the link. That last value is read before the move below, so it tells
      // of the round before.
      const [x = 0, y = 0, isNoticed] = await run<number[]>(`{
        const link = document.querySelectorAll("a")[${link}];
        const { x, y } = link.getBoundingClientRect();
        [screenX + x + 5, screenY + y + 5, Number(link.matches(":hover"))];
      }`);
      // Goes to the neighbouring pixel first and then to the target. So each round makes a real
      // movement, even if the pointer is already in place.
      display.input("mousemove", `${x + 1}`, `${y}`, "mousemove", `${x}`, `${y}`);
      return isNoticed;
    });
    // The keys are held down during the click and released after it, so that the page sees a click
    // with modifiers.
    for (const key of keys) display.input("keydown", key);
    display.input("click", "1");
    for (const key of keys) display.input("keyup", key);
  };
  const away = "https://example.org/away";
  const steps: [string, () => unknown][] = [
    [away, () => click(0)],
    [away, () => click(0, "ctrl")],
    ["https://example.org/window", () => click(1)],
    ["mailto:a@example.org", () => click(2)],
    ["https://example.org/script", () => run("void (location.href = 'https://example.org/script')")],
    ["https://example.org/opened", () => run("void window.open('https://example.org/opened')")],
    // An address that belongs to another application must not be opened in the window either.
    ["file:///etc/passwd", () => run("void window.open('file:///etc/passwd')")],
  ];
  for (const [address, step] of steps) {
    // Empties the array instead of replacing it, because openOutside keeps adding to this same
    // one.
    outside.length = 0;
    await step();
    await waitUntil(() => outside.length > 0);
    // The whole list is compared, so an address that is reported twice fails as well. The window's
    // own address must be unchanged after each step.
    assert.deepEqual(outside, [address]);
    assert.equal(window.url, `${PAGE_ORIGIN}/?first`);
  }
  // The counterpart to the steps above: a link within the own origin is followed in the window
  // itself.
  await click(3);
  await waitUntil(() => window.url === `${PAGE_ORIGIN}/other?own`);
});

test("a page that is missing is a failure to load, and the next one opens", async (t) => {
  const { desktop } = await openDesktop(t, {
    answerRequest: ({ url }) =>
      url.endsWith("/missing")
        ? { status: 404 }
        : { status: 200, headers: { "Content-Type": "text/html" }, body: PAGE },
  });
  const window = await desktop.createWindow({ title: "Test", width: 500, height: 400 });
  const failures: string[] = [];
  window.on("loadFailed", (reason) => failures.push(reason));
  // load completes although the page is missing. The failure is told by the loadFailed event,
  // which has come by the time load completes, as the next line requires.
  await window.load("/missing");
  assert.equal(failures.length, 1);
  await window.load("/there");
  assert.equal(await runner(window)("location.pathname"), "/there");
  // Still one, so the second load has succeeded without another report.
  assert.equal(failures.length, 1);
});

test("the browser reaches this computer and nothing else, also through a proxy", async (t) => {
  const own = "http://127.0.0.1:8080";
  const { browserPath, notes } = createWatchedBrowser(t);
  t.after(() => delete process.env.https_proxy);
  // Set before the browser is started, which inherits the environment. The proxy has the address
  // of the local server, so a request that went through it would arrive there.
  process.env.https_proxy = own;
  const { run } = await openWindow(t, { browserPath });
  // Gives the text of the answer or, if the request fails, the name of the error. fetch rejects
  // with a TypeError when the network cannot be reached.
  const reach = (address: string) =>
    run<string>(`fetch("${address}").then((answer) => answer.text(), ({ name }) => name)`);
  // The first address needs a name to be looked up, the second does not, so both ways out are
  // tried.
  for (const outside of ["https://example.org/", "https://192.0.2.1/"]) assert.equal(await reach(outside), "TypeError");
  // Tries what does not go through fetch: looking up a name in advance, connecting in advance, and
  // WebRTC, which sends packets to STUN servers. It goes on when the connection has gathered its
  // candidates, or after 10 seconds.
  await run(`new Promise((resolve) => {
    document.head.innerHTML = '<link rel="dns-prefetch" href="//example.org"><link rel="preconnect" href="//example.net">';
    const urls = ["stun:192.0.2.1:3478", "stun:stun.example.org:3478"];
    const connection = new RTCPeerConnection({ iceServers: [{ urls }] });
    connection.createDataChannel("");
    connection.onicegatheringstatechange = () => connection.iceGatheringState === "complete" && resolve();
    void connection.setLocalDescription();
    setTimeout(resolve, 10_000); // if packets could leave this computer, the connection would wait longer for answers
  })`);
  assert.equal(await reach(`${own}/stream`), "here");
  // The list is compared as a whole. The request just made is its one entry, so none of the
  // earlier attempts has left a note.
  assert.deepEqual(notes(), ["GET 127.0.0.1:8080/stream"]);
});

test("frames in a page cannot reach the core", async (t) => {
  const { run, window } = await openWindow(t);
  const messages: string[] = [];
  window.on("message", (text) => messages.push(text));
  // The frame has the page's own origin, otherwise the names in its window could not be read. They
  // are read after its load event, when its document is complete.
  const names = await run<string[]>(`(async () => {
    const frame = document.createElement("iframe");
    frame.src = "/frame";
    document.body.append(frame);
    await new Promise((resolve) => (frame.onload = resolve));
    return Object.getOwnPropertyNames(frame.contentWindow).filter((name) => /^(port|binding)_/.test(name));
  })()`);
  assert.deepEqual(names, []);
  assert.equal(await run("Object.getOwnPropertyNames(window).filter((name) => /^binding_/.test(name)).length"), 0);
});

test("workers start although the browser holds back frames until they are prepared", async (t) => {
  const { run } = await openWindow(t);
  const worker = "new Worker(URL.createObjectURL(new Blob(['postMessage(7)'])))";
  // If the worker never starts, the timer resolves the promise with "no answer" after 10 seconds.
  // The assertion then fails with a clear value instead of hanging.
  const answer = await run(`new Promise((resolve) => {
    ${worker}.onmessage = ({ data }) => resolve(data);
    setTimeout(resolve, 10_000, "no answer");
  })`);
  assert.equal(answer, 7);
});

test("a window can be closed while its page still loads a picture", async (t) => {
  const headers = { "Content-Type": "text/html" };
  // The request for the picture gets a promise that never settles, so the load event of this page
  // never comes. The page itself is answered at once.
  const { desktop, display } = await openDesktop(t, {
    answerRequest: ({ url }) =>
      url.endsWith("picture") ? new Promise(() => {}) : { status: 200, headers, body: `${PAGE}<img src="/picture">` },
  });
  const window = await desktop.createWindow({ title: "Test", width: 800, height: 600 });
  let isAsked = false;
  window.on("closeRequested", () => {
    isAsked = true;
  });
  window.on("frameLink", () => assert.fail("No frame has a link"));
  // Must complete without the page's load event, or the test would stop here.
  await window.load("/");
  // openWindow is not used here, so the test itself waits for the first frame. Before that, the
  // window would ignore the key.
  await runner(window)("new Promise(requestAnimationFrame)");
  await window.focus();
  await pressUntil(display, "alt+F4", () => isAsked);
});

test("a PDF in a frame neither leaves nor closes the window, and its links are reported", async (t) => {
  const pdf = `%PDF-1.4
    1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
    2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj
    3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 600 800] /Annots [4 0 R] >> endobj
    4 0 obj << /Type /Annot /Subtype /Link /Rect [0 0 600 800] /A << /S /URI /URI (https://example.org/in-pdf) >> >> endobj
    trailer << /Root 1 0 R >>`;
  // The server sends the current value of this variable, so the test can later replace the PDF by
  // something that is none.
  let content = pdf;
  let answers = 0;
  const server = http.createServer((_, response) => {
    answers++;
    response.writeHead(200, { "Content-Type": "application/pdf" }).end(content);
  });
  // close alone would wait for connections that the browser keeps open, so they are ended too.
  t.after(() => server.close().closeAllConnections());
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { window, display, run, outside, desktop } = await openWindow(t, { window: { position: { x: 100, y: 100 } } });
  await waitUntil(async () => (await window.bounds()).x === 100);
  const links: string[] = [];
  window.on("frameLink", (address) => links.push(address));
  window.on("closeRequested", () => assert.fail("Nobody wants to close the window"));
  const { port } = server.address() as AddressInfo;
  await run(`{
    const frame = Object.assign(document.createElement("iframe"), { src: "http://127.0.0.1:${port}/file.pdf" });
    frame.style = "position: fixed; inset: 0; width: 100%; height: 100%; border: 0";
    document.body.append(frame);
  }`);
  /** Clicks until there is an effect, because the viewer ignores clicks for some time after it has loaded. */
  const clickUntil = async (at: [number, number], button: string, condition: () => boolean) => {
    while (!condition()) {
      // Read each time, because a new window takes its final size a little later.
      const origin = "[screenX + outerWidth - innerWidth, screenY + outerHeight - innerHeight]";
      // Turns a point in the page into one on the screen. It adds the window's position and what
      // the outer size has more than the inner one, which is the room taken by the frame.
      const [x = 0, y = 0] = await run<number[]>(origin);
      display.input("mousemove", String(x + at[0]), String(y + at[1]), "click", button);
      for (let look = 0; look < 20 && !condition(); look++) await sleep(50);
    }
  };
  // The left button, the middle one, and the left one with ctrl and with shift are the ways in
  // which a browser would open a link in place, in a tab or in a window. The link covers the whole
  // PDF page, so one point serves for all of them.
  for (const [button, key] of [["1"], ["2"], ["1", "ctrl"], ["1", "shift"]] as const) {
    links.length = 0;
    if (key) display.input("keydown", key);
    await clickUntil([600, 300], button, () => links.length > 0);
    if (key) display.input("keyup", key);
    // Looks at the first address alone, because clickUntil may have clicked more than once.
    assert.equal(links[0], "https://example.org/in-pdf");
  }
  // The focus is in the PDF after the clicks. What these keys must not do, such as opening or
  // closing a window, is checked at the end and by the closeRequested listener.
  for (const key of ["ctrl+r", "F5", "ctrl+w", "ctrl+n", "ctrl+t"]) display.input("key", key);

  // In place of a file that cannot be read the viewer shows a button that loads it again.
  content = "no PDF";
  await run("void (document.querySelector('iframe').src += '?again')");
  await waitUntil(() => answers === 2);
  // A third request shows that the click has hit the viewer's button. The checks below then show
  // that this has neither replaced the page nor opened a window.
  await clickUntil([603, 323], "1", () => answers > 2);
  assert.equal(display.findWindows("--class", "Zyravik").length, 1);
  assert.deepEqual([window.url, outside, desktop.windows.length], [`${PAGE_ORIGIN}/?first`, [], 1]);
});

test("the paths of dropped and chosen files are found, and the page goes on meanwhile", async (t) => {
  // Minimal systems have no locale, but may still have files with names in any language.
  const { LC_ALL } = process.env;
  // process.env turns every value into text, so undefined would be stored as the word "undefined".
  // This is why there is a fallback.
  t.after(() => Object.assign(process.env, { LC_ALL: LC_ALL ?? "" }));
  // Has to come before the browser starts, since it takes the locale from the environment that it
  // inherits.
  process.env.LC_ALL = "C";
  const { run, page } = await openDrivenWindow(t);
  const folder = createHome(t);
  // The name has a Chinese character, a space and a dollar sign, so it comes back wrong if it is
  // decoded in the C locale or expanded by a shell.
  const file = path.join(folder, "名 $x.txt");
  writeFileSync(file, "content");
  const others = Array.from({ length: 40 }, (_, index) => path.join(folder, `${index}`));
  for (const other of others) writeFileSync(other, "");
  const dropped = [file, folder, ...others];
  // Dropped and chosen files go into one list in the order of their arrival. The dragover listener
  // is needed because browsers give no drop event to a page that does not cancel dragover.
  await run(`{
    globalThis.files = [];
    addEventListener("dragover", (event) => event.preventDefault());
    addEventListener("drop", (event) => files.push(...event.dataTransfer.files));
    const chooser = Object.assign(document.createElement("input"), { type: "file", id: "chooser" });
    chooser.addEventListener("change", () => files.push(...chooser.files));
    document.body.append(chooser);
    0;
  }`);
  // Asks again until all paths are right, because a path may be known a little later than its
  // file.
  const pathsAre = (expected: string[]) =>
    waitUntil(async () => (await run<string[]>("files.map(port.pathForFile)")).join() === expected.join());
  const session = await page.context().newCDPSession(page);
  // Counts how often a debugger stops the page. The count has to be 0 at the end: finding the
  // paths must not halt the page's scripts.
  let pauses = 0;
  session.on("Debugger.paused", () => {
    pauses += 1;
  });
  // Without this, the session would get no Debugger.paused events, and the count would prove
  // nothing.
  await session.send("Debugger.enable");
  const data = { items: [], files: dropped, dragOperationsMask: 1 };
  // The order is that of a real drag. The browser delivers the drop to a page that has accepted
  // the drag before.
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await session.send("Input.dispatchDragEvent", { type, x: 20, y: 20, data });
  }
  await pathsAre(dropped);
  const { result } = await session.send("Runtime.evaluate", { expression: "document.querySelector('#chooser')" });
  await session.send("DOM.setFileInputFiles", { files: [file], objectId: result.objectId });
  // The list has grown, so the paths of the 42 dropped items come first, and the chosen file
  // stands at the end a second time.
  await pathsAre([...dropped, file]);
  assert.equal(await run("port.pathForFile(new File(['a'], 'made in the page'))"), "");
  assert.equal(pauses, 0);
});

test("a box gives the answer of its buttons, of Enter and of Escape", async (t) => {
  const { desktop, display } = await openDesktop(t);
  const ask = () =>
    desktop.showMessageBox({
      type: "warning",
      title: "Question",
      message: "a < b & c?",
      buttons: ["one", "two", "three"],
      defaultButton: 1,
      cancelButton: 2,
    });
  // The answers are indexes that start at 0: Enter gives the default button "two", while Escape
  // and the window's close key give the cancel button "three".
  for (const [key, answer] of [
    ["Return", 1],
    ["Escape", 2],
    ["alt+F4", 2],
  ] as const) {
    const answered = ask();
    // openDesktop has opened no window, so the one that appears here is the box.
    await waitUntil(() => desktop.windows.length === 1);
    const [box] = desktop.windows;
    await new Promise<void>((resolve) => box?.on("ready", resolve));
    await box?.focus();
    await pressUntil(display, key, () => desktop.windows.length === 0);
    assert.equal(await answered, answer);
  }
});

test("other programs share the clipboard", async (t) => {
  const { desktop, display, window } = await openWindow(t);
  const env = { ...process.env, DISPLAY: display.name };
  const clipboard = ["-selection", "clipboard"];
  // The text is so long that X11 programs hand it over in pieces. Line breaks, a tab, Chinese and
  // an emoji show whether it arrives unchanged.
  const text = `第一行\nsecond line\t😀${"x".repeat(3_000_000)}`;
  // A page without focus may not use the browser's clipboard functions freely, so writing has to
  // work from a minimised window too.
  await window.minimize();
  await desktop.writeClipboard(text);
  // maxBuffer is raised because execFileSync accepts about a megabyte by default and the text has
  // three. The timeout ends an xclip that gets no answer.
  const options = { env, maxBuffer: 10_000_000, timeout: 30_000, stdio: "pipe" as const };
  await waitUntil(() => {
    try {
      return execFileSync("xclip", ["-o", ...clipboard], options).toString() === text;
    } catch {
      return false; // the browser may offer the text a moment later
    }
  });
  // xclip stays in the background to offer the text. Its output is ignored, since a pipe that it
  // keeps open would make execFileSync wait for it.
  const copyOutside = (input: string) =>
    execFileSync("xclip", clipboard, { env, input, stdio: ["pipe", "ignore", "ignore"] });
  copyOutside("from outside");
  assert.equal(await desktop.readClipboard(), "from outside");

  // An owner that hangs keeps neither the application waiting nor, once it has been ended, the clipboard.
  const owner = spawn("xclip", ["-quiet", ...clipboard], { env, stdio: ["pipe", "ignore", "ignore"] });
  // With -quiet, xclip stays in the foreground, so this very process owns the clipboard and the
  // signal below stops the owner.
  owner.stdin.end("never pasted");
  await waitUntil(async () => (await desktop.readClipboard()) === "never pasted");
  owner.kill("SIGSTOP");
  // The stopped owner still holds the clipboard but does not answer. Reading has to give up with
  // an error instead of waiting for it.
  await assert.rejects(desktop.readClipboard());
  await end(owner);
  copyOutside(text);
  assert.ok((await desktop.readClipboard()) === text, "a long text has not come whole");

  const other = await desktop.createWindow({ title: "Other", width: 500, height: 400 });
  await other.load("/");
  // Both calls are made without waiting in between. The later one has to win, although the earlier
  // one has far more text to deliver.
  const uses = [desktop.writeClipboard(text, window), desktop.writeClipboard("the last copy", other)];
  assert.equal(await desktop.readClipboard(window), "the last copy");
  await Promise.all(uses);
  // Read again after both calls have completed, because the long text could have replaced the
  // short one after the first look.
  assert.ok((await desktop.readClipboard(window)) === "the last copy", "the long text has not come after it");
});

test("the pages' storage outlives a window, and can be emptied without one", async (t) => {
  const { desktop, window, run } = await openWindow(t);
  await run("localStorage.setItem('kept', 'yes')");
  // This was the only window, so from here to the next one the storage has to last without any
  // page.
  window.destroy();
  const next = await desktop.createWindow({ title: "Next", width: 500, height: 400 });
  await next.load("/");
  assert.equal(await runner(next)("localStorage.getItem('kept')"), "yes");
  next.destroy();
  // No window is open at this moment, so there is no page through which the storage could be
  // emptied.
  await desktop.clearPageStorage();
  const second = await desktop.createWindow({ title: "Second", width: 500, height: 400 });
  await second.load("/");
  assert.equal(await runner(second)("localStorage.getItem('kept')"), null);
});

/** Records the windows in the taskbar after each change. */
async function watchTaskbar(t: TestContext, display: TestDisplay): Promise<string[][]> {
  const env = { ...process.env, DISPLAY: display.name };
  // With -spy, xprop prints the list once at the start and again after each change, one line each
  // time.
  const watch = spawn("xprop", ["-root", "-spy", "_NET_CLIENT_LIST"], { env, stdio: ["ignore", "pipe", "ignore"] });
  t.after(() => watch.kill());
  const lists: string[][] = [];
  // Each window's number begins with 0x, so the pattern gives one entry per window. A line without
  // any gives an empty list.
  createInterface(watch.stdout).on("line", (line) => lists.push(line.match(/0x\w+/g) ?? []));
  // Waits for a list that has a window in it, so the caller must have opened one before.
  await waitUntil(() => lists.at(-1)?.length);
  // The array keeps growing after it has been returned. Callers look at its last entry for the
  // present and at all of them for the past.
  return lists;
}

test("the taskbar never shows a window that nobody asked for", async (t) => {
  const { desktop, display, run, window } = await openWindow(t);
  const lists = await watchTaskbar(t, display);
  // While the page is busy, the new window is opened in another way. The page must not open a second one afterwards.
  const isIdle = run("{ const end = Date.now() + 2000; while (Date.now() < end); }");
  const next = await desktop.createWindow({ title: "Next", width: 500, height: 400 });
  await next.load("/");
  await isIdle;
  next.destroy();
  window.destroy();
  const last = await desktop.createWindow({ title: "Last", width: 500, height: 400 });
  await last.load("/");
  last.destroy();
  await desktop.close();
  await waitUntil(() => lists.at(-1)?.length === 0);
  // Counts the different windows over the whole time: the first one, "Next" and "Last". A fourth
  // number would be a window that was there at least for a moment.
  assert.equal(new Set(lists.flat()).size, 3);
});

test("a browser window that a shortcut opens before the first page has loaded is closed again", async (t) => {
  const { desktop, display } = await openDesktop(t);
  const window = await desktop.createWindow({ title: "Test", width: 800, height: 600 });
  const lists = await watchTaskbar(t, display);
  // Looks through all lists and not just the last one, because the additional window may be gone
  // again before the test looks.
  await pressUntil(display, "ctrl+n", () => lists.some(({ length }) => length > 1));
  await waitUntil(() => lists.at(-1)?.length === 1);
  await window.load("/");
  assert.equal(await runner(window)("'here'"), "here");
});

test("windows keep their minimum size and report every change of state", async (t) => {
  const { window } = await openWindow(t, { window: { minWidth: 500, minHeight: 400 } });
  const states: string[] = [];
  window.on("stateChanged", (state) => states.push(state));
  // Each step starts from the state in which the one before has left the window, so the order
  // matters. A window that is minimised in full screen returns to full screen with focus, and
  // restore then makes it normal.
  for (const [change, state] of [
    [() => window.maximize(), "maximized"],
    [() => window.restore(), "normal"],
    [() => window.setFullScreen(true), "fullscreen"],
    [() => window.setFullScreen(false), "normal"],
    [() => window.minimize(), "minimized"],
    [() => window.focus(), "normal"],
    [() => window.setFullScreen(true), "fullscreen"],
    [() => window.minimize(), "minimized"],
    [() => window.focus(), "fullscreen"],
    [() => window.restore(), "normal"],
  ] as const) {
    await change();
    // Neighbouring steps expect different states, so the event of the step before cannot be taken
    // for the new one.
    await waitUntil(() => states.at(-1) === state);
    assert.equal(await window.state(), state);
  }
  // Both values are below the minimum, so the window has to end up at 500 by 400.
  await window.setBounds({ width: 200, height: 300 });
  await waitUntil(async () => {
    const { width, height } = await window.bounds();
    return width === 500 && height === 400;
  });
});

test("a window takes keys again after it was minimised", async (t) => {
  const { display, run, window } = await openWindow(t);
  const states: string[] = [];
  window.on("stateChanged", (state) => states.push(state));
  await waitUntil(() => run("document.hasFocus()"));
  const id = display.input("getactivewindow");
  // Minimised from outside, as by a taskbar, and not through the window's own method. The desktop
  // has to notice it by itself.
  display.input("windowminimize", id);
  await waitUntil(() => states.includes("minimized"));
  display.input("windowactivate", id);
  await waitUntil(() => run("document.visibilityState === 'visible' && document.hasFocus()"));
});

test("a hung page is reported and its window can be destroyed, while others open and go on", async (t) => {
  const { desktop, display, window } = await openWindow(t);
  // Looked up while there is one window, so the number is certainly that of the page that will
  // hang.
  const id = await display.waitForWindow("--class", "Zyravik");
  const open = async (x: number) => {
    const opened = await desktop.createWindow({ title: "Other", width: 500, height: 400, position: { x, y: 60 } });
    await opened.load("/");
    await waitUntil(async () => `${Object.values(await opened.bounds())}` === `${x},60,500,400`);
    return opened;
  };
  const other = await open(40);
  // This loop never ends, so nothing that needs an answer from this page can work after it.
  window.send("for (;;);");
  await open(600);
  await new Promise<void>((resolve) => window.on("unresponsive", resolve));
  // Has to complete although one of the pages hangs.
  await desktop.readClipboard();
  window.destroy();
  const env = { ...process.env, DISPLAY: display.name };
  // xdotool fails for a window that no longer exists, so this waits until the window has really
  // left the screen.
  await waitUntil(() => spawnSync("xdotool", ["getwindowname", id], { env }).status !== 0);
  assert.equal(await runner(other)("'here'"), "here");
});

/** Creates a browser that ends at once, as for lack of memory, while a certain file exists. */
function createFragileBrowser(t: TestContext) {
  const home = createHome(t);
  const sign = path.join(home, "ends at once");
  const browserPath = path.join(home, "browser");
  // The script looks for the file at each start. If it is there, the script fails at once.
  // Otherwise exec puts the real browser in place of the shell, so signals to this process reach
  // the browser.
  writeFileSync(browserPath, `#!/bin/sh\n[ -e '${sign}' ] && exit 1\nexec '${findBrowser()}' "$@"\n`, { mode: 0o755 });
  return {
    browserPath,
    // Takes effect at the next start. A browser that is already running goes on.
    break: () => writeFileSync(sign, ""),
    mend: () => rmSync(sign),
  };
}

test("windows come back as they were after each end of their browser, and wait while there is none", async (t) => {
  const profileDirectory = createHome(t);
  const fragile = createFragileBrowser(t);
  const question = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<boolean>();
  // Tells the test that the user is being asked and holds the answer back until the test gives it,
  // so the time without a browser can be examined.
  const mayTryAgain = () => {
    question.resolve();
    return answer.promise;
  };
  const place = { x: 120, y: 80, width: 900, height: 650 };
  const { x, y, ...size } = place;
  const options = { profileDirectory, browserPath: fragile.browserPath, mayTryAgain };
  const { desktop, window } = await openWindow(t, { ...options, window: { ...size, position: { x, y } } });
  const large = await desktop.createWindow({ title: "Large", width: 700, height: 500 });
  await large.load("/?large");
  await large.maximize();
  const hasPlace = async () => `${Object.values(await window.bounds())}` === "120,80,900,650";
  await waitUntil(hasPlace);
  const box = desktop.showMessageBox({ type: "question", title: "Box", message: "Go on?", buttons: ["Yes", "No"] });
  await waitUntil(() => desktop.windows.length === 3);

  // The core loads the pages again too.
  for (const it of [window, large]) it.on("crashed", () => void it.load("/?again"));
  const killBrowser = browserKiller(profileDirectory);
  // For the windows to count as back, both pages must have been loaded again, the place and the
  // maximised state must be as before, and the box must be gone, which leaves two windows.
  const checkWindows = async () => {
    for (const it of [window, large]) {
      await waitUntil(() => it.url.endsWith("?again"));
      assert.equal(await runner(it)("location.search"), "?again");
    }
    await waitUntil(hasPlace);
    await waitUntil(async () => (await large.state()) === "maximized");
    assert.equal(desktop.windows.length, 2);
  };
  await killBrowser();
  await window.focus(); // without a browser this does nothing, but must not fail
  assert.equal(await box, 1, "nobody can answer the box any more");
  await killBrowser(); // before the new browser answers
  // The list has the windows of the current browser, so a single entry means that one is back and
  // the other is still to come. The next kill strikes in the middle of the return.
  await waitUntil(() => desktop.windows.length === 1);
  await killBrowser();
  await checkWindows();

  fragile.break();
  await killBrowser();
  // The question comes after restarts have failed. Until it is answered, the windows must be kept
  // and not given up.
  await question.promise;
  assert.ok(!window.isDestroyed && !large.isDestroyed);
  assert.ok(await hasPlace(), "without a browser the last place counts");
  // Mended before the answer is given, since the answer leads to another attempt at once.
  fragile.mend();
  answer.resolve(true);
  await checkWindows();
});

test("after a crash, closing the browser's error page or the empty window that follows it closes nothing", async (t) => {
  const { window, display, page } = await openDrivenWindow(t);
  let losses = 0;
  window.on("crashed", () => losses++);
  const session = await page.context().newCDPSession(page);
  session.send("Page.crash").catch(() => {}); // a crashed page does not answer
  // The crash itself is the first loss. Closing the error page is the second, and closing the
  // empty window after it the third.
  await waitUntil(() => losses === 1);
  await pressUntil(display, "alt+F4", () => losses > 1);
  await pressUntil(display, "alt+F4", () => losses > 2);
  // One press more than was needed may still be on its way.
  const load = () => window.load("/?again");
  window.on("crashed", () => void load());
  // Called directly too, because no further loss may come. If a late key press does cause one, the
  // listener loads the page once more.
  await load();
  await waitUntil(() => window.url.endsWith("?again"));
  assert.equal(await runner(window)("location.search"), "?again");
});

test("a key that answers the browser's own question closes nothing, and the core still learns of the wish", async (t) => {
  const { window, display } = await openWindow(t);
  const events: string[] = [];
  window.on("closeRequested", () => events.push("closeRequested"));
  window.on("crashed", () => {
    events.push("crashed");
    void window.load("/?again");
  });
  await window.focus();
  await waitUntil(async () => {
    // This process, which would refuse, stands still meanwhile.
    display.input("key", "alt+F4", "sleep", "1", "key", "space");
    await sleep(500);
    return events.includes("crashed");
  });
  // The order counts: the loss is reported first, and the wish to close directly after it.
  assert.equal(events[events.indexOf("crashed") + 1], "closeRequested");
  await waitUntil(() => window.url.endsWith("?again"));
  assert.equal(await runner(window)("location.search"), "?again");
});

test("windows that are lost singly, hours apart, come back each time without a question", async (t) => {
  // Replaces just Date. The timers stay real, so waitUntil and the browser's connection work as
  // usual.
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() });
  const profileDirectory = createHome(t);
  // Nobody may be asked here, so the question itself is made the failure.
  const mayTryAgain = async () => assert.fail("the user is asked");
  const { window, desktop } = await openWindow(t, { profileDirectory, devtoolsPort: 0, mayTryAgain });
  const other = await desktop.createWindow({ title: "Other", width: 500, height: 400 });
  await other.load("/?other");
  const [port] = readFileSync(path.join(profileDirectory, "DevToolsActivePort"), "utf8").split("\n");
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  t.after(() => browser.close());
  const control = await browser.newBrowserCDPSession();
  let crashes = 0;
  window.on("crashed", () => crashes++);
  for (let loss = 0; loss < 6; loss++) {
    // Moves the clock on by an hour, so that to code that reads Date the losses lie far apart.
    t.mock.timers.tick(3_600_000);
    const { targetInfos } = await control.send("Target.getTargets");
    // The address is ?first in the first round and ?again later. The other window has ?other and
    // does not match. The lookup is repeated because closing a target ends its number.
    const targetId = targetInfos.find(({ url }) => /first|again/.test(url))?.targetId ?? "";
    const page = browser
      .contexts()[0]
      ?.pages()
      .find((it) => /first|again/.test(it.url()));
    const session = await page?.context().newCDPSession(page);
    session?.send("Page.crash").catch(() => {});
    // Each round brings two losses: the crash and the closing of what is left. In the first round
    // the count goes to 1 and 2, in the last to 11 and 12.
    await waitUntil(() => crashes === 2 * loss + 1);
    await control.send("Target.closeTarget", { targetId });
    await waitUntil(() => crashes === 2 * loss + 2);
    await window.load("/?again");
  }
  assert.equal(other.url, `${PAGE_ORIGIN}/?other`);
});

test("two fingers on a touchpad do not magnify the page", async (t) => {
  const { page } = await openDrivenWindow(t);
  await waitForMouseInput(page);
  const session = await page.context().newCDPSession(page);
  const place = { x: 100, y: 100 };
  await session.send("Input.synthesizePinchGesture", { ...place, scaleFactor: 2, gestureSourceType: "mouse" });
  // The gesture asks for twice the size, so a scale of 1 means that it had no effect.
  assert.equal(await page.evaluate(() => visualViewport?.scale), 1);
});

test("the browser's keys do nothing, unless the page uses them", async (t) => {
  const { desktop, display, run, window } = await openWindow(t);
  // Records each key together with whether it was already blocked, so the letter a gives "afalse".
  // The scripts' listener sees what any listener of a page would see.
  await run(`{
    globalThis.keys = [];
    addEventListener("keydown", (event) => keys.push(event.key + event.defaultPrevented));
    0;
  }`);
  await window.focus();
  // Makes sure that keys reach the page before those that matter are sent, as each of them is
  // pressed once.
  await pressUntil(display, "a", async () => (await run<string[]>("keys")).length > 0);
  const keys = [
    ...["ctrl+n", "ctrl+t", "ctrl+w", "ctrl+r", "F5", "ctrl+p", "ctrl+f", "alt+Left"],
    ...["ctrl+shift+c", "ctrl+shift+j", "ctrl+shift+a", "shift+Escape", "F1", "F3", "F7", "alt+f", "ctrl+plus"],
  ];
  for (const key of keys) display.input("key", key);
  // ctrl+plus is the last key in the list. Keys arrive in order, so once it is there the others
  // have been handled as well.
  await waitUntil(async () => (await run<string[]>("keys")).some((key) => key.startsWith("+")));
  // The page's listeners may check whether a key was already handled, so they have to run before it is blocked.
  assert.ok((await run<string[]>("keys")).every((key) => key.endsWith("false")));
  // A ratio of 1 shows that ctrl+plus has not enlarged the page.
  assert.equal(await run("devicePixelRatio"), 1);
  assert.equal(desktop.windows.length, 1);
  assert.equal(display.findWindows("--class", "Zyravik").length, 1);
});

test("neither a former browser nor its lock keeps the profile from the next one", async (t) => {
  const { name: DISPLAY } = await startDisplay(t);
  process.env.DISPLAY = DISPLAY;
  const profileDirectory = createHome(t);
  // Chromium marks a profile as taken with this link, whose target is the computer's name, a
  // hyphen and the number of the process.
  const lock = path.join(profileDirectory, "SingletonLock");
  // Goes through a whole life on the shared profile, from start to close, so that the next round
  // finds the profile released.
  const openNext = async () => {
    const desktop = startDesktop({
      profileDirectory,
      answerRequest: () => ({ status: 200, headers: { "Content-Type": "text/html" }, body: PAGE }),
      bridgeScript: BRIDGE,
      isOwnPage: () => true,
      openOutside: () => {},
    });
    t.after(() => desktop.close());
    const window = await desktop.createWindow({ title: "Next", width: 500, height: 400 });
    await window.load("/");
    assert.equal(await runner(window)("'here'"), "here");
    await desktop.close();
  };
  const args = [`--user-data-dir=${profileDirectory}`, "--no-sandbox", "--no-first-run", "--app=data:text/html,former"];
  for (const endsByItself of [true, false]) {
    const former = spawn("chromium", args, { env: { ...process.env, DISPLAY }, stdio: "ignore" });
    const hasEnded = new Promise((resolve) => former.on("exit", resolve));
    // The socket shows that the former browser has taken the profile. Starting earlier would not
    // test the conflict.
    await waitUntil(() => existsSync(path.join(profileDirectory, "SingletonSocket")));
    if (endsByItself) setTimeout(() => former.kill(), 1500);
    await openNext();
    // In the second round nothing in the test ends the former browser, so this completes because
    // the start of the next one has ended it.
    await hasEnded;
  }
  // A lock that is left over from a power cut, after which the computer was renamed. The process that it names is
  // running, but has nothing to do with the profile.
  symlinkSync(`elsewhere-${process.pid}`, lock);
  await openNext();
});

test("a browser from a snap, which may not write to hidden directories, is used only if there is no other", async (t) => {
  const { HOME } = process.env;
  t.after(() => Object.assign(process.env, { HOME }));
  const home = createHome(t);
  process.env.HOME = home;
  const [snap, other] = [path.join(home, "snap/bin"), path.join(home, "bin")] as const;
  // Stands for a browser in a snap: it starts if its profile lies below snap/chromium/common and
  // fails otherwise. The window further down asks for a profile in .config, so it opens only if
  // the desktop has chosen another folder.
  const script = `#!/bin/sh
case "$*" in *"--user-data-dir=${home}/snap/chromium/common/"*) exec '${findBrowser()}' "$@" ;; esac
exit 1
`;
  for (const folder of [snap, other]) mkdirSync(folder, { recursive: true });
  for (const program of [`${snap}/chromium`, `${other}/google-chrome`]) writeFileSync(program, script, { mode: 0o755 });
  // The snap comes first in PATH, and still the other browser has to be chosen.
  assert.equal(findBrowser("linux", { PATH: `${snap}:${other}` }), `${other}/google-chrome`);
  const browserPath = findBrowser("linux", { PATH: snap }) ?? "";
  const { run } = await openWindow(t, { browserPath, profileDirectory: path.join(home, ".config/Zyravik") });
  assert.equal(await run("'here'"), "here");
});

test("a browser that is too old for the pages is named", async (t) => {
  const browserPath = path.join(createHome(t), "old-browser");
  const answer = JSON.stringify({ id: 1, result: { product: "Chrome/120.0.6099.5" } });
  // Imitates a browser that is controlled through pipes: it reads from descriptor 3 and writes to
  // 4, and each message ends with a zero byte. It gives its version as the answer to the first
  // request, and cat keeps it running until its input is closed.
  writeFileSync(browserPath, `#!/bin/sh\nprintf '%s\\0' '${answer}' >&4\nexec cat <&3 >/dev/null\n`, { mode: 0o755 });
  // The number 136 stands here as text, so it has to change together with MINIMUM_BROWSER_VERSION.
  await assert.rejects(openDesktop(t, { browserPath }), { message: /version 136 .*old-browser is Chrome\/120\.0/ });
});

for (const windowManager of ["openbox", "xfwm4"] as const) {
  test(`a window larger than the screen is made to fit it with its frame by ${windowManager}`, async (t) => {
    const display = await startDisplay(t, { windowManager, size: "1366x768" });
    // The browser opens its first window in this size.
    const firstWindow = { isDark: false, width: 1600, height: 960 };
    const { window } = await openWindow(t, { display, firstWindow, window: { width: 1600, height: 960 } });
    const id = await display.waitForWindow("--name", "^Test$");
    await waitUntil(async () => {
      if ((await window.state()) !== "normal") return false; // XFCE's window manager maximises it at first
      // Measures the window with its frame. The upper limits demand that it fits on the screen,
      // the lower ones that it was not made much smaller than necessary.
      const { x, y, width, height } = display.frameOf(id);
      // The browser makes a window that would cover the screen smaller by a pixel.
      return x >= 0 && y >= 0 && x + width <= 1366 && y + height <= 768 && width > 1360 && height > 760;
    });
    await window.setBounds({ x: 100, y: 50, width: 900, height: 600 });
    // The size that setBounds takes includes the frame, so the measured frame has to match it
    // exactly.
    await waitUntil(() => `${Object.values(display.frameOf(id))}` === "100,50,900,600");
  });
}

test("the buttons of the system's file picker lie on a small screen", async (t) => {
  const display = await startDisplay(t, { windowManager: "xfwm4", size: "1366x768" });
  const { window, desktop } = await openWindow(t, { display });
  await window.focus();
  const picking = desktop.pickFile({ owner: window });
  const id = await display.waitForWindow("--class", "zenity");
  await waitUntil(() => {
    const { y, height } = display.frameOf(id);
    return y >= 0 && y + height <= 768;
  });
  // The picker belongs to this window. When the window goes, the open question has to end with
  // null instead of staying unanswered.
  window.destroy();
  assert.equal(await picking, null);
});

test("the frames of the windows are as dark as the pages", async (t) => {
  const { display, desktop } = await openWindow(t, { firstWindow: { isDark: true } });
  const id = await display.waitForWindow("--name", "^Test$");
  const env = { ...process.env, DISPLAY: display.name };
  const readVariant = () => execFileSync("xprop", ["-id", id, "_GTK_THEME_VARIANT"], { env, encoding: "utf8" });
  await waitUntil(() => readVariant().includes('"dark"'));
  // Changes windows that are already open, not just those that follow.
  desktop.setDarkFrames(false);
  await waitUntil(() => readVariant().includes('"light"'));
});

test("a window manager that starts later frames the window on the screen, which then needs no buttons", async (t) => {
  const display = await startDisplay(t, { hasWindowManager: false, size: "1366x768" });
  const { window, run } = await openWindow(t, { display, window: { width: 1366, height: 768 } });
  // Without a window manager the page fills the whole window, which is the sign for it to draw its
  // own buttons.
  assert.ok(await run("innerHeight === outerHeight"));
  await display.startWindowManager();
  await waitUntil(() => run("innerHeight < outerHeight"));
  const id = await display.waitForWindow("--name", "^Test$");
  // The window was as high as the screen before it got a frame. It has to shrink or move so that
  // the frame fits too.
  await waitUntil(() => {
    const { y, height } = display.frameOf(id);
    return y >= 0 && y + height <= 768;
  });
  await window.load("/?second");
  assert.ok(await run("innerHeight < outerHeight"));
});

test("a window keeps its size from start to start where the display's scale is no whole number", async (t) => {
  const display = await startDisplay(t);
  // Set before the browser starts. 96 dpi means a scale of 1, so 100.5 asks for about 1.047, and a
  // width of 901 then comes to 943.23 pixels, which has to be rounded.
  execFileSync("xprop", ["-root", "-f", "RESOURCE_MANAGER", "8s", "-set", "RESOURCE_MANAGER", "Xft.dpi:\t100.5"], {
    env: { ...process.env, DISPLAY: display.name },
  });
  const { window, run } = await openWindow(t, { display, window: { width: 901, height: 651 } });
  // Makes sure that the setting has taken effect. At a scale of 1 nothing would be rounded, and
  // the size would prove nothing.
  assert.notEqual(await run("devicePixelRatio"), 1);
  await waitUntil(async () => {
    const { width, height } = await window.bounds();
    return width === 901 && height === 651;
  });
});

test("a window's frame is known even if the window opened before we were connected to the display", async (t) => {
  const display = await startDisplay(t);
  await openWindow(t, { display });
  await display.waitForWindow("--name", "^Test$");
  // A second connection, made when the window is already there. It has not seen the window open
  // and must find out about the frame by asking.
  const server = connectX11(display.name);
  t.after(() => server.close());
  assert.ok(await server.frame?.());
});

test("after a logout no other browser is started, which could open on the display of the next login", async (t) => {
  const display = await startDisplay(t);
  const home = createHome(t);
  const [browserPath, starts] = [path.join(home, "browser"), path.join(home, "starts")];
  // Each start adds one empty line to the file, so its length tells how often the browser was
  // started.
  writeFileSync(browserPath, `#!/bin/sh\necho >>'${starts}'\nexec '${findBrowser()}' "$@"\n`, { mode: 0o755 });
  const ended = Promise.withResolvers<void>();
  const { window, desktop } = await openWindow(t, { display, browserPath, onDisplayEnded: ended.resolve });
  await display.end();
  await ended.promise;
  // The window must be given up when its display ends. It must not wait for a browser as it does
  // after a crash.
  await waitUntil(() => window.isDestroyed);
  await desktop.close();
  // One line break means one start. A second browser would have made it two.
  assert.equal(readFileSync(starts, "utf8"), "\n");
});

/** Creates a directory on a separate disk that is full. */
function createFullDisk(t: TestContext): string {
  const disk = mkdtempSync(path.join(os.tmpdir(), "zyravik-disk-"));
  // Needs the right to mount. With 16 KB the disk is filled by a single write.
  execFileSync("mount", ["-t", "tmpfs", "-o", "size=16k", "tmpfs", disk]);
  t.after(() => {
    // The option detaches the disk even if something still uses it, after which the empty
    // directory can be removed.
    execFileSync("umount", ["--lazy", disk]);
    rmdirSync(disk);
  });
  // Fills the disk and proves that it is full: the write takes the room there is and then fails.
  assert.throws(() => writeFileSync(path.join(disk, "others"), Buffer.alloc(1_000_000)), { code: "ENOSPC" });
  return disk;
}

test("a Wayland display that is left over from another session is reported only if there is no other display", async (t) => {
  t.after(() => {
    delete process.env.WAYLAND_DISPLAY;
    delete process.env.XDG_SESSION_TYPE;
  });
  Object.assign(process.env, { WAYLAND_DISPLAY: "wayland-7", XDG_SESSION_TYPE: "wayland" });
  // The X display works, so the Wayland display that does not answer must not prevent the start.
  const { run } = await openWindow(t);
  assert.equal(await run("'here'"), "here");
  // openDesktop uses nothing but the name. Being empty, it leaves no X display to open, so the
  // message has to name the Wayland one.
  const display = { name: "" } as TestDisplay;
  await assert.rejects(openDesktop(t, { display }), { message: /wayland-7 does not answer/ });
});

test("without a display, a browser or room on the disk one line says what is missing", async (t) => {
  const options = {
    profileDirectory: createHome(t),
    answerRequest: () => ({ status: 404 }),
    bridgeScript: BRIDGE,
    isOwnPage: () => false,
    openOutside: () => {},
  };
  const { PATH } = process.env;
  t.after(() => Object.assign(process.env, { PATH }));
  // Returns the message of a start that has to fail. If it succeeds, assert.fail throws in the
  // first handler, which the second one does not catch, so the test fails.
  const messageOf = async (others = {}) => {
    const error = await startDesktop({ ...options, ...others }).started.then(
      () => assert.fail("It started"),
      (reason) => reason,
    );
    assert.equal(error.name, "DesktopMissingError");
    assert.doesNotMatch(error.message, /\n/);
    return error.message as string;
  };
  process.env.DISPLAY = ":9999";
  const disk = createFullDisk(t);
  // The folder does not exist yet, so the message must name the disk above it. DISPLAY does not
  // answer either at this point, so the full disk has to be noticed first.
  const isFull = (await messageOf({ profileDirectory: path.join(disk, "browser") })).startsWith(
    `The disk ${disk} is full`,
  );
  assert.ok(isFull);
  assert.match(await messageOf(), /:9999 does not answer.*xvfb-run -a npm start/);
  delete process.env.DISPLAY;
  assert.match(await messageOf(), /needs a display.*xvfb-run -a npm start/);
  process.env.PATH = "";
  // DISPLAY is still unset here, so a missing browser has to be reported before a missing display.
  assert.match(await messageOf(), /Chromium, Chrome or Edge/);
});
