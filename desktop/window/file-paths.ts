import type { Session } from "../browser/connection.ts";

/**
 * Tells a page the paths of files that were dropped on it or chosen in it. The page goes on meanwhile: if it were
 * paused in the debugger, where the paths could be found at once, the browser would drop the keys that are typed then.
 */
export async function tellFilePaths(page: Session, contextId: number, filesName: string, id: number): Promise<void> {
  const objectGroup = `files ${id}`;
  const evaluate = (expression: string) => page.send("Runtime.evaluate", { expression, contextId, objectGroup });
  const pathOf = (objectId = "") =>
    page.send("DOM.getFileInfo", { objectId }).then(
      ({ path }) => path,
      () => "", // made by a script, not a file on the disk
    );
  const { result: list } = await evaluate(`${filesName}(${id})`);
  const { result: items } = await page.send("Runtime.getProperties", {
    objectId: list.objectId ?? "",
    ownProperties: true,
  });
  const files = items.filter(({ name }) => name !== "length");
  const paths = await Promise.all(files.map(({ value }) => pathOf(value?.objectId)));
  await evaluate(`${filesName}(${id}, ${JSON.stringify(paths)})`);
  page.notify("Runtime.releaseObjectGroup", { objectGroup });
}
