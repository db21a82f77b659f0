import { parentPort, workerData } from "node:worker_threads";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { TreeNodeRef } from "../../renderer/connections/tree/tree-order.ts";
import { core } from "./page-globals.ts";

/**
 * A window whose user never rests: it changes the library at random, by what the connection manager and the editor
 * call, and often before the last change is through. In the end it reports what it has stored.
 */
export interface LibraryWindowOptions {
  /** The field that only this window edits. */
  field: "username" | "host";
  seed: number;
  steps: number;
}

export interface LibraryWindowReport {
  /** The last value stored of each connection's field, by its port, which nobody changes. */
  values: Map<number, string>;
  createdFolders: string[];
  notices: string[];
}

const port = parentPort;
if (!port) throw new Error("This window needs a core");
const { field, seed, steps } = workerData as LibraryWindowOptions;

let lastRequest = 0;
const answers = new Map<number, PromiseWithResolvers<unknown>>();
port.on("message", ([id, isDone, value]: [number, boolean, unknown]) => {
  if (isDone) answers.get(id)?.resolve(value);
  else answers.get(id)?.reject(new Error(String(value)));
  answers.delete(id);
});
const ask = (method: string, args: unknown[]) => {
  const answer = Promise.withResolvers<unknown>();
  answers.set(++lastRequest, answer);
  port.postMessage([lastRequest, method, args]);
  return answer.promise;
};
for (const [channel, method] of [
  ["store:get-connections", "getConnections"],
  ["store:save-connection", "saveConnection"],
  ["store:save-connections", "saveConnections"],
  ["store:delete-connection", "deleteConnection"],
  ["store:get-folders", "getFolders"],
  ["store:save-folders", "saveFolders"],
  ["store:trash-folder", "trashFolder"],
  ["store:get-connection-trash", "getConnectionTrash"],
  ["store:restore-connection-trash", "restoreConnectionTrash"],
] as const) {
  core.handlers[channel] = (...args: unknown[]) => ask(method, args);
}

const { useConnectionStore } = await import("../../renderer/state/connection-store.ts");
const { useAppStore } = await import("../../renderer/state/app-store.ts");
const { saveConnection } = await import("../../renderer/connections/editor/save-connection.ts");
const { redactStoredSecrets } = await import("../../renderer/connections/editor/connection-secrets.ts");
const actions = await import("../../renderer/connections/tree/tree-actions.ts");

let state = seed;
/** From 0 to below the limit; the same every time for the same seed. */
function random(limit: number): number {
  state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
  return Math.floor((state / 2 ** 32) * limit);
}
const pick = <Item>(items: readonly Item[]): Item | undefined => items[random(items.length)];

const report: LibraryWindowReport = { values: new Map(), createdFolders: [], notices: [] };
useAppStore.subscribe(({ notifications }, before) => {
  for (const notice of notifications) if (!before.notifications.includes(notice)) report.notices.push(notice.message);
});
const library = () => useConnectionStore.getState();
const anyNode = (): TreeNodeRef | undefined => {
  const kind = random(3) === 0 ? "folder" : "connection";
  const id = (kind === "folder" ? pick(library().folders) : pick(library().connections))?.id;
  return id === undefined ? undefined : { kind, id };
};

async function edit(connection: ConnectionConfig | undefined, value: string): Promise<void> {
  if (!connection) return;
  await saveConnection({ ...redactStoredSecrets(connection), [field]: value }, connection);
  report.values.set(connection.port, value);
}

async function changeSomething(step: number): Promise<unknown> {
  const node = anyNode();
  const target = anyNode();
  if (!node) return;
  switch (random(12)) {
    case 0:
      return edit(pick(library().connections), `${field}-${step}`);
    case 1:
      return actions.renameNode(node, `${node.id} renamed ${step}`);
    case 2:
      return actions.createFolder(`${field} ${step}`, {
        kind: "new-folder",
        parentId: pick(library().folders)?.id,
        anchorId: undefined,
      });
    case 3:
      return node.kind === "connection" && library().deleteConnection(node.id);
    case 4:
      return (
        node.kind === "folder" &&
        random(3) === 0 &&
        library().changeInCore(() => window.zyravik.store.trashFolder(node.id))
      );
    case 5:
    case 6: {
      const item = pick(await window.zyravik.store.getConnectionTrash());
      return item && library().changeInCore(() => window.zyravik.store.restoreConnectionTrash(item.trashId));
    }
    case 7:
      return actions.applyMoveBatch(
        [node, ...Array.from({ length: 5 }, anyNode)].flatMap((one) => one ?? []),
        target,
        "after",
      );
    case 8:
      return Promise.all([1, 2, 3].map(() => actions.moveWithinContainer(node, random(2) ? "up" : "down")));
    default:
      return actions.applyMove(node, target, pick(["before", "after", "into", "end"] as const) ?? "end");
  }
}

await library().loadConnections();
let last: Promise<unknown> = Promise.resolve();
for (let step = 0; step < steps; step++) {
  const change = changeSomething(step);
  if (random(3) > 0) await Promise.all([last, change]);
  last = change;
}
await last;
port.postMessage([0, report]);
port.close();
