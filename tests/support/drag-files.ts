import { spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";
import type { Locator } from "playwright-core";
import type { Owner } from "./browser.ts";
import type { TestDisplay } from "./display.ts";
import { pointAt } from "./real-input.ts";
import { waitUntil } from "./wait.ts";

const WINDOW_TITLE = "Files to drag";

/** Holds the files that it is called with, and tells what the place under the pointer would do with them. */
const SOURCE = `
import sys, gi
gi.require_version("Gdk", "3.0")
gi.require_version("Gtk", "3.0")
from gi.repository import Gdk, Gio, GLib, Gtk

window = Gtk.Window(title="${WINDOW_TITLE}", decorated=False)
window.set_keep_above(True)
window.set_default_size(60, 60)
window.drag_source_set(Gdk.ModifierType.BUTTON1_MASK, [], Gdk.DragAction.COPY)
window.drag_source_add_uri_targets()
files = [Gio.File.new_for_path(file).get_uri() for file in sys.argv[1:]]
window.connect("drag-data-get", lambda _, context, data, *rest: data.set_uris(files))

def tell(state):
    print(state, flush=True)

def follow(_, context):
    global drag
    drag = context
    GLib.timeout_add(10, report, context)

def report(context):
    if context == drag:
        tell("accepted" if context.get_selected_action() else "refused")
    return context == drag

def end(*rest):
    global drag
    drag = None
    tell("ended")

window.connect("drag-begin", follow)
window.connect("drag-end", end)
window.connect("map-event", lambda *rest: tell("ready"))
window.show_all()
Gtk.main()
`;

/** Shows a window from which the real mouse drags files, as from a file manager. */
export async function showFilesToDrag(t: Owner, display: TestDisplay, files: string[]) {
  const { input } = display;
  const env = { ...process.env, DISPLAY: display.name, GDK_BACKEND: "x11" };
  const source = spawn("/usr/bin/python3", ["-c", SOURCE, ...files], { env, stdio: ["ignore", "pipe", "inherit"] });
  t.after(() => source.kill("SIGKILL"));
  let state = "";
  createInterface(source.stdout).on("line", (line) => {
    state = line;
  });
  await waitUntil(() => state || source.exitCode !== null);
  const id = await display.waitForWindow("--name", WINDOW_TITLE);

  return {
    /** Whether the place under the pointer would take them. */
    isAccepted: () => state === "accepted",
    async grab(): Promise<void> {
      // Another window may still lie above, or another program may hold the mouse for a moment. Each time is longer, as
      // the source may only be slow.
      let steps = 20;
      await waitUntil(async () => {
        state = "";
        input("mousemove", "--window", id, "30", "30", "mousedown", "1");
        for (let step = 0; step < steps && !state; step++) {
          input("mousemove_relative", "--", step % 2 ? "-20" : "20", "0");
          await sleep(10);
        }
        if (state === "accepted" || state === "refused") return true;
        input("mouseup", "1");
        steps *= 2;
        return false;
      });
    },
    /** Small movements, since a place answers each one with what it thought of the one before. */
    async moveOver(target: Locator, condition: () => boolean | Promise<boolean>): Promise<void> {
      const move = async () => {
        await pointAt(display, target);
        input("mousemove_relative", "--", "1", "0");
        return condition();
      };
      await waitUntil(move, { intervalMs: 50 });
    },
    async release(): Promise<void> {
      input("mouseup", "1");
      await waitUntil(() => state === "ended");
    },
  };
}
