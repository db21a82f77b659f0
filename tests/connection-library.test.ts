import assert from "node:assert/strict";
import { after, test } from "node:test";
import { Worker } from "node:worker_threads";
import type { ConnectionConfig, ConnectionFolder } from "../bridge/records/connections.ts";
import { collectNodesInDisplayOrder } from "../renderer/connections/tree/tree-order.ts";
import type { LibraryWindowOrders, LibraryWindowReport } from "./support/library-window.ts";
import { connection } from "./support/records.ts";
import { openStoredData } from "./support/stored-data.ts";

/** Some thousands of steps take an hour; a seed that failed can be run again. */
const STEPS = Number(process.env.LIBRARY_STEPS ?? 40);
const SEED = Number(process.env.LIBRARY_SEED ?? Date.now() % 1_000_000);

const data = await openStoredData();
after(data.remove);
data.registerHandlers();

/** Runs a window against the stores of this process, and answers with what it says it has stored. */
function runWindow(orders: LibraryWindowOrders): Promise<LibraryWindowReport> {
  const { store } = data.openBridgedPage().zyravik;
  const requests = store as unknown as Record<string, (...args: unknown[]) => Promise<unknown>>;
  const worker = new Worker(new URL("support/library-window.ts", import.meta.url), { workerData: orders });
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

test(`a thousand connections outlive ${STEPS} changes from each of two windows (seed ${SEED})`, async () => {
  const { store, system } = data.openBridgedPage().zyravik;
  const password = await system.encryptPassword("secret");
  const folders: ConnectionFolder[] = Array.from({ length: 100 }, (_, index) => ({
    id: `folder-${index}`,
    name: `folder-${index}`,
    parentId: index < 40 ? null : `folder-${index % 40}`,
    expanded: false,
  }));
  const connections: ConnectionConfig[] = Array.from({ length: 1000 }, (_, index) =>
    connection({ id: `server-${index}`, name: `server-${index}`, folderId: `folder-${index % 110}`, password }),
  );
  await store.saveFolders(folders);
  await store.saveConnections(connections);

  const reports = await Promise.all([
    runWindow({ field: "username", seed: SEED, steps: STEPS }),
    runWindow({ field: "host", seed: SEED + 1, steps: STEPS }),
  ]);

  const library = { connections: await store.getConnections(), folders: await store.getFolders() };
  const trash = await store.getConnectionTrash();
  const kept = [
    ...library.connections,
    ...trash.flatMap((item) => (item.kind === "connection" ? item.connection : item.connections)),
  ];
  assert.deepEqual(kept.map(({ id }) => id).sort(), connections.map(({ id }) => id).sort());
  const keptFolders = [...library.folders, ...trash.flatMap((item) => (item.kind === "folder" ? item.folders : []))];
  const folderIds = new Set(keptFolders.map(({ id }) => id));
  assert.equal(folderIds.size, keptFolders.length);
  assert.deepEqual(
    folders.filter(({ id }) => !folderIds.has(id)),
    [],
  );
  assert.equal(collectNodesInDisplayOrder(library).length, library.connections.length + library.folders.length);

  const byId = new Map(kept.map((record) => [record.id, record]));
  const [usernames, hosts] = reports.map(({ values }) => values);
  for (const [id, value] of usernames ?? []) assert.equal(byId.get(id)?.username, value);
  for (const [id, value] of hosts ?? []) assert.equal(byId.get(id)?.host, value);
  for (const record of kept) assert.equal(record.password, password);
  const known = /nested up to|own subfolder|current selection|最多支持|自己的子分组|已选中/;
  assert.deepEqual(
    reports.flatMap(({ notices }) => notices.filter((notice) => !known.test(notice))),
    [],
  );
});
