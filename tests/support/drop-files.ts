import type { Locator } from "playwright-core";

/** Drops real files and folders of this computer on an element, as the system's file manager would. */
export async function dropFiles(target: Locator, files: string[]): Promise<void> {
  const page = target.page();
  const box = await target.boundingBox();
  if (!box) throw new Error("The target of the drop is not shown");
  const place = { x: box.x + box.width / 4, y: box.y + box.height / 2 };
  const session = await page.context().newCDPSession(page);
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await session.send("Input.dispatchDragEvent", { type, ...place, data });
  }
  await session.detach();
}
