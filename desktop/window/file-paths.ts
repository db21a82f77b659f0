import { stat } from "node:fs/promises";
import type Protocol from "devtools-protocol";
import type { Session } from "../browser/connection.ts";

/** How long a debugger stays attached after the last sign that files are near; it slows a page's messages a little. */
const ATTACHED_MS = 10 * 60_000;
const FILES = "files";

/** What a page learns of a file or folder of this computer. */
export interface LocalFile {
  path: string;
  size: number;
  isDirectory: boolean;
}

/**
 * Tells a page about its file objects while the page waits. The page's port stops at a `debugger` statement with the
 * files in its scope; what is known of them is written there, and the page goes on.
 */
export function answerFilePaths(page: Session): { expectFiles(): void } {
  let detachTimer: NodeJS.Timeout | undefined;

  async function describeFiles({ callFrames }: Protocol.Debugger.PausedEvent): Promise<void> {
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
      const answers = await Promise.all(files.map(({ value }) => describeFile(value?.objectId)));
      await evaluate(`asked.answers = ${JSON.stringify(answers)}`);
    } catch {
      // The page has gone meanwhile.
    }
    page.notify("Debugger.resume");
    page.notify("Runtime.releaseObjectGroup", { objectGroup: FILES });
  }

  async function describeFile(objectId = ""): Promise<LocalFile | null> {
    try {
      const { path } = await page.send("DOM.getFileInfo", { objectId });
      const { size, isDirectory } = await stat(path).then(
        (found) => ({ size: found.size, isDirectory: found.isDirectory() }),
        () => ({ size: 0, isDirectory: false }),
      );
      return { path, size, isDirectory };
    } catch {
      return null; // not from the disk
    }
  }
  page.on("Debugger.paused", (event) => void describeFiles(event));

  return {
    expectFiles() {
      clearTimeout(detachTimer);
      detachTimer = setTimeout(() => page.notify("Debugger.disable"), ATTACHED_MS);
      detachTimer.unref();
      page.notify("Debugger.enable", { maxScriptsCacheSize: 0 });
    },
  };
}
