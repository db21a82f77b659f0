import type Protocol from "devtools-protocol";
import type { Session } from "../browser/connection.ts";

/**
 * How long the debugger stays attached after the last call of `expectFiles`. It slows down a page's messages a little.
 */
const ATTACHED_MS = 10 * 60_000;
const FILES = "files";

/**
 * Gives a page the paths of its `File` objects while the page waits. The page stops at a `debugger` statement with the
 * files in `asked.files`. Their paths are written to `asked.paths`, and the page is resumed.
 */
export function answerFilePaths(page: Session): { expectFiles(): void } {
  let detachTimer: NodeJS.Timeout | undefined;

  async function tellPaths({ callFrames }: Protocol.Debugger.PausedEvent): Promise<void> {
    const callFrameId = callFrames[0]?.callFrameId ?? "";
    const evaluate = (expression: string) =>
      page.send("Debugger.evaluateOnCallFrame", { callFrameId, expression, objectGroup: FILES });
    try {
      const { result: list } = await evaluate("asked.files");
      const { result: items } = await page.send("Runtime.getProperties", {
        objectId: list.objectId ?? "",
        ownProperties: true,
      });
      const files = items.filter(({ name }) => name !== "length");
      const paths = await Promise.all(files.map(({ value }) => pathOf(value?.objectId)));
      await evaluate(`asked.paths = ${JSON.stringify(paths)}`);
    } catch {
      // The page has been closed or reloaded.
    }
    page.notify("Debugger.resume");
    page.notify("Runtime.releaseObjectGroup", { objectGroup: FILES });
  }

  const pathOf = (objectId = "") =>
    page.send("DOM.getFileInfo", { objectId }).then(
      ({ path }) => path,
      () => "", // made by a script, not a file on the disk
    );
  page.on("Debugger.paused", (event) => void tellPaths(event));

  return {
    expectFiles() {
      clearTimeout(detachTimer);
      detachTimer = setTimeout(() => page.notify("Debugger.disable"), ATTACHED_MS);
      detachTimer.unref();
      page.notify("Debugger.enable", { maxScriptsCacheSize: 0 });
    },
  };
}
