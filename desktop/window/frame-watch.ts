import type { BrowserConnection, Session } from "../browser/connection.ts";
import { frameScript } from "../page/frame-script.ts";
import { HangDetector } from "./hang-detector.ts";

/**
 * Prepares each frame that runs in its own process, as all frames from other sites do, and calls `onHung` when one
 * stops answering. Frames within frames are included, because the browser's PDF viewer shows a file in one. Returns a
 * function that ends the watch.
 */
export function watchFrames(page: Session, connection: BrowserConnection, onHung: () => void): () => void {
  const watches = new Map<string, () => void>();
  const end = (sessionId: string) => {
    watches.get(sessionId)?.();
    watches.delete(sessionId);
    connection.forget(sessionId);
  };
  page.on("Target.attachedToTarget", ({ sessionId, targetInfo }) => {
    const frame = connection.session(sessionId);
    if (targetInfo.type === "worker") {
      frame.notify("Runtime.runIfWaitingForDebugger");
      return;
    }
    const detector = new HangDetector(frame, (isHung) => isHung && onHung());
    const endInner = watchFrames(frame, connection, onHung);
    frame.notify("Page.enable");
    frame.notify("Page.addScriptToEvaluateOnNewDocument", { source: frameScript });
    frame.notify("Runtime.runIfWaitingForDebugger");
    detector.start();
    watches.set(sessionId, () => {
      detector.stop();
      endInner();
    });
  });
  page.on("Target.detachedFromTarget", ({ sessionId }) => end(sessionId));
  page.notify("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    // The browser holds back workers too, even those that it does not tell of.
    filter: [{ type: "iframe" }, { type: "webview" }, { type: "worker" }, { exclude: true }],
  });
  return () => {
    for (const sessionId of watches.keys()) end(sessionId);
  };
}
