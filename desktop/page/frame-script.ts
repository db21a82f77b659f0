import { keepInputFromBrowser } from "./browser-input.ts";

interface ViewerApi {
  tabs?: { create: OpenAddress; update: OpenAddress };
  windows?: { create: OpenAddress };
}
type OpenAddress = (options: { url: string }) => void;

/**
 * The browser's PDF viewer opens some links in a new browser window, for example after Ctrl+click. This makes it
 * navigate the current window instead, as after a plain click. The desktop stops that navigation and reports the link.
 */
function keepLinksInWindow(): void {
  const { tabs, windows } = (globalThis as { chrome?: ViewerApi }).chrome ?? {};
  if (!tabs || !windows) return;
  const followInWindow: OpenAddress = ({ url }) => tabs.update({ url });
  tabs.create = followInWindow;
  windows.create = followInWindow;
}

/** Runs in each document of a frame from another site, before the document's own scripts. */
export const frameScript = `(${keepInputFromBrowser})(); (${keepLinksInWindow})();`;
