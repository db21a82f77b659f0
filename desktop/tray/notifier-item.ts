import path from "node:path";
import dbus, { type DefinedInterface, type MessageBus } from "dbus-native";
import type { Tray, TrayOptions } from "../types.ts";

const ITEM_PATH = "/StatusNotifierItem";
const MENU_PATH = "/StatusNotifierItem/Menu";
const WATCHER = "org.kde.StatusNotifierWatcher";

/**
 * Creates a tray icon for Linux desktops: an object on the session bus from which the panel reads the icon and its
 * menu.
 */
export async function createNotifierItem(options: TrayOptions, log: (message: string) => void): Promise<Tray> {
  const bus = dbus.sessionBus();
  // If the bus ends, the icon disappears, and the application continues.
  bus.connection.on("error", () => {});
  try {
    await bus.getId(); // the bus has assigned `bus.name` once it has answered
    await bus.export(ITEM_PATH, describeItem(options));
    await bus.export(MENU_PATH, describeMenu(options));
    // At a login, the panel may start later than we do. One that has been restarted does not know the icons.
    await bus.watch(`type='signal',member='NameOwnerChanged',arg0='${WATCHER}'`);
    bus.connection.on("message", ({ member, body }: { member?: string; body?: unknown[] }) => {
      if (member === "NameOwnerChanged" && body?.[0] === WATCHER && body[2]) register(bus).catch(() => {});
    });
    await register(bus).catch((error) => log(`No tray icon until there is a panel: ${error.message}`));
  } catch (error) {
    await bus.close();
    throw error;
  }
  return { destroy: () => void bus.close() };
}

async function register(bus: MessageBus) {
  await bus.invoke({
    destination: WATCHER,
    path: "/StatusNotifierWatcher",
    interface: WATCHER,
    member: "RegisterStatusNotifierItem",
    signature: "s",
    body: [bus.name],
  });
}

function describeItem({ iconPath, tooltip, onDoubleClick }: TrayOptions): DefinedInterface {
  const place = { x: "i", y: "i" };
  const read = (type: string, value: unknown) => ({ type, access: "read" as const, value });
  return dbus.defineInterface({
    name: "org.kde.StatusNotifierItem",
    properties: {
      Category: read("s", "ApplicationStatus"),
      Id: read("s", "zyravik"),
      Title: read("s", tooltip),
      Status: read("s", "Active"),
      WindowId: read("i", 0),
      // The panel searches for the icon by its name without the extension, first in `IconThemePath`.
      IconName: read("s", path.parse(iconPath).name),
      IconThemePath: read("s", path.dirname(iconPath)),
      ToolTip: read("(sa(iiay)ss)", ["", [], tooltip, ""]),
      ItemIsMenu: read("b", false),
      Menu: read("o", MENU_PATH),
    },
    methods: {
      // Panels do not distinguish a double click from a single one.
      Activate: { in: place, handler: () => onDoubleClick() },
      SecondaryActivate: { in: place, handler: () => {} },
      ContextMenu: { in: place, handler: () => {} },
      Scroll: { in: { delta: "i", orientation: "s" }, handler: () => {} },
    },
    signals: { NewIcon: {}, NewTitle: {}, NewStatus: { args: { status: "s" } } },
  });
}

type MenuProperties = [name: string, value: [signature: string, value: unknown]][];

/** The menu is a tree that the panel reads. Its root has the number 0, the entries follow from 1. */
function describeMenu({ items }: TrayOptions): DefinedInterface {
  const propertiesOf = (id: number): MenuProperties => {
    const item = items[id - 1];
    if (!item) return [["children-display", ["s", "submenu"]]];
    // A single underscore would make the next letter a keyboard shortcut.
    return item === "separator" ? [["type", ["s", "separator"]]] : [["label", ["s", item.label.replaceAll("_", "__")]]];
  };
  const entries = items.map((_, index) => ["(ia{sv}av)", [index + 1, propertiesOf(index + 1), []]]);
  const choose = (id: number, event: string) => {
    const item = items[id - 1];
    if (event === "clicked" && item && item !== "separator") item.onClick();
  };
  return dbus.defineInterface({
    name: "com.canonical.dbusmenu",
    properties: {
      Version: { type: "u", access: "read", value: 3 },
      TextDirection: { type: "s", access: "read", value: "ltr" },
      Status: { type: "s", access: "read", value: "normal" },
      IconThemePath: { type: "as", access: "read", value: [] },
    },
    methods: {
      GetLayout: {
        in: { parentId: "i", depth: "i", names: "as" },
        out: { revision: "u", layout: "(ia{sv}av)" },
        handler: ({ parentId }) => ({
          revision: 1,
          layout: [parentId, propertiesOf(parentId), parentId === 0 ? entries : []],
        }),
      },
      GetGroupProperties: {
        in: { ids: "ai", names: "as" },
        out: { properties: "a(ia{sv})" },
        handler: ({ ids }) => {
          const wanted: number[] = ids.length > 0 ? ids : [0, ...items.map((_, index) => index + 1)];
          return wanted.map((id) => [id, propertiesOf(id)]);
        },
      },
      GetProperty: {
        in: { id: "i", name: "s" },
        out: { value: "v" },
        handler: ({ id, name }) => propertiesOf(id).find(([known]) => known === name)?.[1] ?? ["s", ""],
      },
      Event: {
        in: { id: "i", event: "s", data: "v", time: "u" },
        handler: ({ id, event }) => choose(id, event),
      },
      EventGroup: {
        in: { events: "a(isvu)" },
        out: { unknownIds: "ai" },
        handler: ({ events }) => {
          for (const [id, event] of events) choose(id, event);
          return [];
        },
      },
      AboutToShow: { in: { id: "i" }, out: { needsUpdate: "b" }, handler: () => false },
      AboutToShowGroup: {
        in: { ids: "ai" },
        out: { needUpdate: "ai", unknownIds: "ai" },
        handler: () => ({ needUpdate: [], unknownIds: [] }),
      },
    },
    signals: { LayoutUpdated: { args: { revision: "u", parent: "i" } } },
  });
}
