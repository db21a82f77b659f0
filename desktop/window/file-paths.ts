import type Protocol from "devtools-protocol";
import type { Session } from "../browser/connection.ts";

/** How long a debugger stays attached after the last sign that files are near; it slows a page's messages a little. */
const ATTACHED_MS = 10 * 60_000;

/**
 * Tells a page the paths of its file objects while the page waits. The page's port stops at a `debugger` statement
 * with the file in its scope; the path is written there, and the page goes on.
 */
export function answerFilePaths(page: Session): { expectFiles(): void } {
  let detachTimer: NodeJS.Timeout | undefined;

  async function fillInPath({ callFrames }: Protocol.Debugger.PausedEvent): Promise<void> {
    const callFrameId = callFrames[0]?.callFrameId ?? "";
    const evaluate = (expression: string) => page.send("Debugger.evaluateOnCallFrame", { callFrameId, expression });
    try {
      const { result } = await evaluate("found.file");
      const { path } = await page.send("DOM.getFileInfo", { objectId: result.objectId ?? "" });
      await evaluate(`found.path = ${JSON.stringify(path)}`);
    } catch {
      // Not a file from the disk: its path stays empty.
    }
    page.notify("Debugger.resume");
  }
  page.on("Debugger.paused", (event) => void fillInPath(event));

  return {
    expectFiles() {
      clearTimeout(detachTimer);
      detachTimer = setTimeout(() => page.notify("Debugger.disable"), ATTACHED_MS);
      detachTimer.unref();
      page.notify("Debugger.enable", { maxScriptsCacheSize: 0 });
    },
  };
}
