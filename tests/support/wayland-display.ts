import { spawn } from "node:child_process";
import { chmodSync, existsSync } from "node:fs";
import path from "node:path";
import type { Locator } from "playwright-core";
import { createHome, type Owner } from "./browser.ts";
import { startDisplay, type TestDisplay } from "./display.ts";
import { waitUntil } from "./wait.ts";

const SIZE = { width: 1600, height: 1000 };

/** A Wayland compositor in a screen that nobody sees. Its real keys and mouse are those of that screen. */
export async function startWaylandDisplay(t: Owner) {
  const { width, height } = SIZE;
  const display = await startDisplay(t, { hasWindowManager: false, size: `${width}x${height}` });
  const directory = createHome(t);
  const socket = path.join(directory, "display");
  const options = ["--no-config", "--use-pixman", "--idle-time=0", `--width=${width}`, `--height=${height}`];
  const compositor = spawn("weston", ["--backend=x11-backend.so", "--socket=display", ...options], {
    env: { PATH: process.env.PATH, HOME: directory, DISPLAY: display.name, XDG_RUNTIME_DIR: directory },
    stdio: "ignore",
  });
  t.after(() => compositor.kill("SIGKILL"));
  await waitUntil(() => existsSync(socket) || compositor.exitCode !== null);
  chmodSync(socket, 0o777);
  /** As a compositor sets it that was started from a console: nothing else tells of the kind of session. */
  return { display, environment: { DISPLAY: "", WAYLAND_DISPLAY: socket } };
}

/** Pages do not know where their windows lie, so the mouse has to look for this one. */
export async function findOnScreen({ input }: TestDisplay, target: Locator): Promise<{ x: number; y: number }> {
  const page = target.page();
  const seen = await page.evaluateHandle(() => {
    const place = { x: 0, y: 0, clientX: 0, clientY: 0, hasMoved: false };
    addEventListener("mousemove", ({ clientX, clientY }) => Object.assign(place, { clientX, clientY, hasMoved: true }));
    return place;
  });
  const middle = { x: SIZE.width / 2, y: SIZE.height / 2 };
  const moveTo = async (x: number) => {
    await seen.evaluate((place) => {
      place.hasMoved = false;
    });
    input("mousemove", `${x}`, `${middle.y}`);
    await waitUntil(() => seen.evaluate(({ hasMoved }) => hasMoved));
  };
  await moveTo(middle.x + 50);
  await moveTo(middle.x);
  const { clientX, clientY } = await seen.evaluate((place) => place);
  const box = await target.boundingBox();
  if (!box) throw new Error("There is nothing to find");
  return { x: middle.x - clientX + box.x + box.width / 2, y: middle.y - clientY + box.y + box.height / 2 };
}
