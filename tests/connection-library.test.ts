import assert from "node:assert/strict";
import { after, test } from "node:test";
import { Worker } from "node:worker_threads";
import type { ConnectionConfig, ConnectionFolder } from "../bridge/records/connections.ts";
import { collectNodesInDisplayOrder } from "../renderer/connections/tree/tree-order.ts";
import type { LibraryWindowOptions, LibraryWindowReport } from "./support/library-window.ts";
import { connection } from "./support/records.ts";
import { openStoredData } from "./support/stored-data.ts";

/** Some thousands of steps take an hour; a seed that failed can be run again. */
const STEPS = Number(process.env.LIBRARY_STEPS ?? 40);
const SEED = Number(process.env.LIBRARY_SEED ?? Date.now() % 1_000_000);

const data = await openStoredData();
after(data.remove);
data.registerHandlers();

/** Runs a window against the stores of this process, and returns what it says it has stored. */
function runWindow(options: LibraryWindowOptions): Promise<LibraryWindowReport> {
  const { store } = data.openBridgedPage().zyravik;
  const requests = store as unknown as Record<string, (...args: unknown[]) => Promise<unknown>>;
  const worker = new Worker(new URL("support/library-window.ts", import.meta.url), { workerData: options });
  return new Promise((resolve, reject) => {
    worker.on("error", reject);
    worker.on("message", async ([id, method, args]: [number, string | LibraryWindowReport, unknown[]]) => {
      if (typeof method !== "string") return resolve(method);
      try {
        worker.postMessage([id, true, await requests[method]?.(...args)]);
      } catch (error) {
        worker.postMessage([id, false, (error as Error).message]);
      }
    });
  });
}

/** In a small library the two windows often change the same records. */
for (const [count, folderCount, steps] of [
  [1000, 100, STEPS],
  [20, 6, 4 * STEPS],
] as const) {
  test(`${count} connections outlive ${steps} changes from each of two windows (seed ${SEED})`, async () => {
    const { store, system } = data.openBridgedPage().zyravik;
    const password = await system.encryptPassword("secret");
    const folders: ConnectionFolder[] = Array.from({ length: folderCount }, (_, index) => ({
      id: `folder-${index}`,
      name: `folder-${index}`,
      parentId: index % 3 === 0 ? null : `folder-${index - (index % 3)}`,
      expanded: false,
    }));
    const connections: ConnectionConfig[] = Array.from({ length: count }, (_, index) =>
      connection({
        id: `server-${index}`,
        port: 1000 + index,
        folderId: `folder-${index % (folderCount + 1)}`,
        password,
      }),
    );
    await store.emptyConnectionTrash();
    await store.saveFolders(folders);
    await store.saveConnections(connections);

    const reports = await Promise.all([
      runWindow({ field: "username", seed: SEED, steps }),
      runWindow({ field: "host", seed: SEED + 1, steps }),
    ]);

    const library = { connections: await store.getConnections(), folders: await store.getFolders() };
    const trash = await store.getConnectionTrash();
    const copies = Map.groupBy(
      [
        ...library.connections,
        ...trash.flatMap((item) => (item.kind === "connection" ? item.connection : item.connections)),
      ],
      ({ port }) => port,
    );
    const [usernames, hosts] = reports.map(({ values }) => values);
    for (const { port } of connections) {
      const kept = copies.get(port) ?? [];
      const [username, host] = [usernames?.get(port), hosts?.get(port)];
      // One that is edited in a window while the other deletes it is saved again, beside its copy in the trash.
      const mayBeTwice = username !== undefined || host !== undefined;
      assert.ok(mayBeTwice ? kept.length > 0 : kept.length === 1, `${port} is there ${kept.length} times`);
      assert.ok(username === undefined || kept.some((copy) => copy.username === username), `${port} lost ${username}`);
      assert.ok(host === undefined || kept.some((copy) => copy.host === host), `${port} lost ${host}`);
      assert.ok(kept.every((copy) => copy.password === password));
    }

    const keptFolders = [...library.folders, ...trash.flatMap((item) => (item.kind === "folder" ? item.folders : []))];
    const folderIds = new Set(keptFolders.map(({ id }) => id));
    assert.equal(folderIds.size, keptFolders.length);
    assert.ok(folders.every(({ id }) => folderIds.has(id)));
    assert.equal(collectNodesInDisplayOrder(library).length, library.connections.length + library.folders.length);

    const refusals = /nested up to|own subfolder|current selection|最多支持|自己的子分组|已选中/;
    const failures = reports.flatMap(({ notices }) => notices.filter((notice) => !refusals.test(notice)));
    assert.deepEqual(failures, []);
  });
}
