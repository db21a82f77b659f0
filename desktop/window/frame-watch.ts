import type { BrowserConnection, Session } from "../browser/connection.ts";
import { HangDetector } from "./hang-detector.ts";

/**
 * Tells when a frame answers no more while the page around it goes on: one from another site has a process of its own.
 * The browser's PDF viewer shows a file in a frame within its own. The function returned ends the watch.
 */
export function watchFrames(page: Session, connection: BrowserConnection, onHung: () => void): () => void {
  const watches = new Map<string, () => void>();
  const end = (sessionId: string) => {
    watches.get(sessionId)?.();
    watches.delete(sessionId);
    connection.forget(sessionId);
  };
  page.on("Target.attachedToTarget", ({ sessionId }) => {
    const frame = connection.session(sessionId);
    const detector = new HangDetector(frame, (isHung) => isHung && onHung());
    const endInner = watchFrames(frame, connection, onHung);
    detector.start();
    watches.set(sessionId, () => {
      detector.stop();
      endInner();
    });
  });
  page.on("Target.detachedFromTarget", ({ sessionId }) => end(sessionId));
  page.notify("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter: [{ type: "iframe" }, { type: "webview" }, { exclude: true }],
  });
  return () => {
    for (const sessionId of watches.keys()) end(sessionId);
  };
}
