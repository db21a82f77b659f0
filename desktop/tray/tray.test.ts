import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import path from "node:path";
import test, { type TestContext } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import dbus, { type MessageBus } from "dbus-native";
import { createHome } from "../../tests/support/browser.ts";
import { startDisplay } from "../../tests/support/display.ts";
import { standIn } from "../../tests/support/stand-in-programs.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { startDesktop } from "../desktop.ts";
import { createTray } from "./tray.ts";

/** A session bus of the test's own. */
async function startBus(t: TestContext): Promise<void> {
  // `--nofork` keeps the daemon as our direct child, so that the `kill` below reaches it.
  const daemon = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  t.after(() => daemon.kill());
  // Waits for the printed address, because clients started earlier would look for another bus. If
  // the program cannot be started, the promise rejects and the test fails at once instead of
  // hanging.
  process.env.DBUS_SESSION_BUS_ADDRESS = await new Promise((resolve, reject) => {
    daemon.on("error", reject);
    daemon.stdout.once("data", (text) => resolve(String(text).trim()));
  });
}

/** Accepts the registrations of tray icons, as a panel does. */
async function startPanel(t: TestContext): Promise<{ bus: MessageBus; icons: string[]; stop(): Promise<void> }> {
  const bus = dbus.sessionBus();
  t.after(() => bus.close());
  await bus.getId();
  // Holds the bus names that the icons pass when they register, in order of arrival. An icon that
  // registers twice is listed twice.
  const icons: string[] = [];
  const watcher = dbus.defineInterface({
    name: "org.kde.StatusNotifierWatcher",
    methods: {
      RegisterStatusNotifierItem: { in: { service: "s" }, handler: ({ service }) => void icons.push(service) },
    },
    properties: { IsStatusNotifierHostRegistered: { type: "b", access: "read", value: true } },
  });
  // The object has to exist before the name is taken: the new owner of the name is the signal on
  // which waiting icons call `RegisterStatusNotifierItem`.
  await bus.export("/StatusNotifierWatcher", watcher);
  const name = await bus.ownName("org.kde.StatusNotifierWatcher");
  // Stopping gives up only the name. The connection stays open until the test ends, so `bus` can
  // still be used for calls.
  return { bus, icons, stop: () => name.release() };
}

test("the browser that shows the windows has no tray icon of its own", async (t) => {
  await startBus(t);
  const panel = await startPanel(t);
  process.env.DISPLAY = (await startDisplay(t)).name;
  const desktop = startDesktop({
    profileDirectory: createHome(t),
    answerRequest: () => ({ status: 200 }),
    bridgeScript: "() => {}",
    isOwnPage: () => true,
    openOutside: () => {},
  });
  t.after(() => desktop.close());
  const first = await desktop.createWindow({ title: "First", width: 800, height: 600 });
  first.destroy();
  await desktop.createWindow({ title: "Next", width: 800, height: 600 });
  // An icon that never comes cannot be waited for, so the browser gets a second in which it could
  // register one.
  await sleep(1000);
  assert.deepEqual(panel.icons, []);
});

test("a panel shows the icon with its menu, and its clicks arrive", async (t) => {
  await startBus(t);
  const panel = await startPanel(t);
  const clicks: string[] = [];
  const logged: string[] = [];
  const tray = await createTray(
    {
      iconPath: path.resolve("resources/icons/tray.png"),
      tooltip: "Zyravik",
      items: [
        { label: "显示窗口", onClick: () => clicks.push("show") },
        "separator",
        { label: "退出_now", onClick: () => clicks.push("quit") },
      ],
      onDoubleClick: () => clicks.push("double"),
    },
    (message) => logged.push(message),
  );
  // An empty log shows that the first registration succeeded. `createTray` waits for it, so the
  // name is already in `panel.icons`.
  assert.deepEqual(logged, []);
  const [service = ""] = panel.icons;

  const item = await panel.bus.proxy(service, "/StatusNotifierItem", { interface: "org.kde.StatusNotifierItem" });
  const looks = dbus.toPlain<Record<string, unknown>>(await item.$props.$all());
  assert.equal(looks.Status, "Active");
  assert.equal(`${looks.IconThemePath}/${looks.IconName}.png`, path.resolve("resources/icons/tray.png"));
  const menu = await panel.bus.proxy(service, String(looks.Menu), { interface: "com.canonical.dbusmenu" });
  // Asks for the children of the root, number 0. The underscore in the last label comes back
  // doubled, which keeps it from marking a shortcut.
  const layout = JSON.stringify(dbus.toPlain(await menu.GetLayout(0, -1, [])));
  assert.match(layout, /显示窗口.*separator.*退出__now/);

  await item.Activate(0, 0);
  // Separators count too: 3 is `items[2]`, the entry that pushes "quit", and 1 in the next call is
  // `items[0]`, which pushes "show".
  await menu.Event(3, "clicked", ["s", ""], 0);
  await menu.EventGroup([[1, "clicked", ["s", ""], 0]]);
  assert.deepEqual(clicks, ["double", "quit", "show"]);

  // The panel is started again, as happens after it has crashed.
  await panel.stop();
  const next = await startPanel(t);
  // The icon registers again under the same name, since its own connection to the bus has outlived
  // the panel.
  await waitUntil(() => next.icons.includes(service));
  tray?.destroy();
  await waitUntil(async () => !(await next.bus.listNames()).includes(service));
});

test("the icon waits for a panel; without a bus there is none, and the log says both", async (t) => {
  const options = { iconPath: "/icon.png", tooltip: "Zyravik", items: [], onDoubleClick: () => {} };
  const logged: string[] = [];
  await startBus(t);
  const tray = await createTray(options, (message) => logged.push(message));
  const panel = await startPanel(t);
  await waitUntil(() => panel.icons.length === 1);
  tray?.destroy();
  process.env.DBUS_SESSION_BUS_ADDRESS = "unix:path=/nowhere";
  assert.equal(await createTray(options, (message) => logged.push(message)), null);
  delete process.env.DBUS_SESSION_BUS_ADDRESS;
  assert.equal(await createTray(options, (message) => logged.push(message)), null);
  // One message each for the missing panel, the unreachable address and the missing address. Only
  // the first case still yields a tray.
  assert.equal(logged.length, 3, logged.join());
});

for (const [platform, program] of [
  ["win32", "powershell.exe"],
  ["darwin", "osascript"],
] as const) {
  test(`a script shows the icon on ${platform} and reports its clicks`, async (t) => {
    // The line "2" selects `items[2]`, because the separator holds number 1, and "open" stands for
    // the double click.
    const lastCall = standIn(t, platform, { [program]: { output: "2\nopen\n" } });
    const clicks: string[] = [];
    const items = [
      { label: "显示窗口", onClick: () => clicks.push("show") },
      "separator" as const,
      { label: "退出", onClick: () => clicks.push("quit") },
    ];
    const options = { iconPath: "/a b/tray.png", tooltip: "Zyravik", items, onDoubleClick: () => clicks.push("open") };
    // With `assert.fail` as the log, a failed start rejects here with the reason instead of
    // returning null.
    const tray = await createTray(options, assert.fail);
    await waitUntil(() => clicks.length === 2);
    assert.deepEqual(clicks, ["quit", "open"]);
    assert.equal(lastCall(program).environment.TRAY_LABELS, "显示窗口\n-\n退出");
    assert.equal(lastCall(program).environment.TRAY_ICON, "/a b/tray.png");
    tray?.destroy();
  });
}
