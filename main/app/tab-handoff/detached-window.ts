import { randomUUID } from "node:crypto";
import type { DetachedWindowState } from "../../../bridge/records/windows.ts";
import { windowIdOf } from "../../../bridge/window-id.ts";
import { fitIntoDisplayAt } from "../../../desktop/displays.ts";
import type { AppWindow, Bounds, Desktop } from "../../../desktop/types.ts";
import { openWindows } from "../../ipc/pages.ts";
import { settingsStore } from "../../store/stores.ts";
import { BACKGROUND_COLORS, installWorkbench, pageAddress, readSettings } from "../workbench-window.ts";

const DETACHED_WINDOW_CASCADE_OFFSET = 90;

/** The open window that was last created for each session's tab, by session id. */
export const childSessionMap = new Map<string, AppWindow>();

export const windowIdAt = (address: string): string => windowIdOf(URL.parse(address)?.search ?? "");

export const findWindow = (windowId: string): AppWindow | undefined =>
  openWindows().find(({ url, isDestroyed }) => url && !isDestroyed && windowIdAt(url) === windowId);

/**
 * Creates the window for a tab that is moved out of `source`. Call the returned `load` to load the page that takes the
 * tab.
 */
export async function createChildWindow(desktop: Desktop, source: AppWindow, tab: DetachedWindowState) {
  const settings = await readSettings(settingsStore);
  const size = { width: settings.window.width || 1000, height: settings.window.height || 700 };
  const window = await desktop.createWindow({
    title: tab.title ? `Zyravik - ${tab.title}` : "Zyravik",
    ...size,
    position: await wantedPosition(desktop, source, { x: tab.x, y: tab.y, ...size }),
    opener: source,
    minWidth: 600,
    minHeight: 400,
    backgroundColor: BACKGROUND_COLORS[settings.theme],
  });
  const identity = { child: "1", wid: randomUUID() };
  installWorkbench(window, desktop, settingsStore, identity);
  const session = tab.kind === "session" ? tab : undefined;
  if (session) rememberChild(session.sessionId, window);

  const query = {
    ...identity,
    tabKind: tab.kind,
    theme: settings.theme,
    sid: session?.sessionId,
    cid: session?.connectionId,
    title: tab.title,
    host: session?.host,
    sftp: session?.sftpRemotePath,
  };
  return { window, load: (handoff: string) => window.load(pageAddress(settings, { ...query, handoff })) };
}

async function wantedPosition(desktop: Desktop, source: AppWindow, wanted: Bounds): Promise<Pick<Bounds, "x" | "y">> {
  if (wanted.x !== 0 || wanted.y !== 0) {
    const { x, y } = fitIntoDisplayAt(wanted, await desktop.displays());
    return { x, y };
  }
  const corner = await source.bounds();
  return { x: corner.x + DETACHED_WINDOW_CASCADE_OFFSET, y: corner.y + DETACHED_WINDOW_CASCADE_OFFSET };
}

function rememberChild(sessionId: string, window: AppWindow): void {
  childSessionMap.set(sessionId, window);
  window.on("closed", () => {
    // The tab may have been moved to another new window since.
    if (childSessionMap.get(sessionId) === window) childSessionMap.delete(sessionId);
  });
}
