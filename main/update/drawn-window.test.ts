import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import test from "node:test";
import type { AppWindow, Desktop, MessageBoxOptions } from "../../desktop/types.ts";
import { followFirstPage } from "./drawn-window.ts";
import type { Updater } from "./updater.ts";

test("behind a window that stays empty the core looks for a release and installs it when the user agrees", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const exit = t.mock.method(process, "exit", () => undefined as never);
  const events = new EventEmitter();
  const window = {
    isDestroyed: false,
    on: (name: string, listener: () => void) => events.on(name, listener).off.bind(events, name, listener),
  } as unknown as AppWindow;
  const boxes: MessageBoxOptions[] = [];
  const desktop = { showMessageBox: async (box: MessageBoxOptions) => boxes.push(box) - 1 } as unknown as Desktop;
  const steps: unknown[] = [];
  const updater = {
    check: async () => ({ hasUpdate: true, version: "2.0.0", url: "https://a.invalid/", sha256: "a" }),
    download: async (...release: string[]) => `package of ${release}`,
    install: async (file: string, mayQuit: () => Promise<boolean>) => steps.push(file, await mayQuit()),
  } as unknown as Updater;
  const following = followFirstPage(desktop, window, updater, () => steps.push("ready"));
  events.emit("console", "error", "the page is broken");
  t.mock.timers.tick(15_000);
  await following;
  assert.match(boxes[0]?.detail ?? "", /v2\.0\.0/);
  assert.deepEqual(steps, ["ready", "package of https://a.invalid/,a", true]);
  assert.ok(exit.mock.callCount() > 0);
});
