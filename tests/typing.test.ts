import test from "node:test";
import { openConnectedWindow } from "./support/connected-window.ts";
import { pointAt, slowDown, useRealFocus } from "./support/real-input.ts";
import { startSshServer } from "./support/ssh-server.ts";

test("a page that is held up takes each key once, and a paste gets the last copy, before what is typed after it", async (t) => {
  const server = await startSshServer(t);
  const { application, page } = await openConnectedWindow(t, server.connection({ name: "shop" }));
  const { display } = application;
  const rows = page.locator(".xterm-rows:visible");
  await useRealFocus(page);
  await slowDown(page, "keypress", "mouseup");

  display.input("type", "--delay", "0", "echo Up AND down");
  display.input("key", "Return");
  const line = rows.getByText("Up AND down", { exact: true });
  await line.waitFor();

  display.input("type", "--delay", "0", "echo ");
  await pointAt(display, line);
  display.input("click", "--repeat", "3", "--delay", "20", "1", "click", "3", "type", "--delay", "0", " AND on");
  display.input("key", "Return");
  await rows.getByText("Up AND down AND on", { exact: true }).waitFor();
});
