/*
 * Offers a toolbar for the selected connections and carries out connecting, disconnecting,
 * deleting and exporting them as a batch. The handlers read the selection when they are pressed,
 * and the two that disconnect or delete ask first. While one of the three actions on connections
 * runs, `batchAction` in the tree store disables all buttons. These three end in `finish`, which
 * leaves just the failed connections selected and reports the counts. Export and cancel don't
 * touch `batchAction`; they change only the selection.
 */
import type { ReactNode } from "react";
import { useStore } from "zustand";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { Button } from "../../kit/button.tsx";
import { useConfirm } from "../../kit/question/use-confirm.tsx";
import { type ConnectAndWaitResult, firstOutcome } from "../../sessions/connect.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { runBatchAction } from "../../state/run-batch-action.ts";
import { t, useText } from "../../texts/index.ts";
import type { TreeOwner } from "./connection-tree.tsx";
import { disconnect } from "./tree-actions.ts";
import { collectNodesInDisplayOrder } from "./tree-order.ts";
import type { BatchAction, Tree } from "./tree-store.ts";

interface BatchBarProps {
  tree: Tree;
  /**
   * Serves the labels only; the actions read the selection itself from the tree store.
   */
  count: number;
  owner: TreeOwner;
  /**
   * `onSession` hands over the id of the started session, whose outcome is then awaited apart from
   * the returned promise.
   */
  connect(connection: ConnectionConfig, onSession: (sessionId: string) => void): Promise<void>;
}

/** What can be done to all selected connections together. */
export function BatchBar({ tree, count, owner, connect }: BatchBarProps) {
  const t = useText();
  const { confirm, dialog } = useConfirm();
  // Kept in the tree store and not in the component, so a bar that is mounted anew still finds the
  // action that is running.
  const running = useStore(tree, ({ batchAction }) => batchAction);

  /** The manager may close meanwhile; the rest is done all the same. */
  const run = async (
    action: BatchAction,
    connections: ConnectionConfig[],
    perform: (connection: ConnectionConfig) => Promise<unknown>,
  ) => {
    tree.setState({ batchAction: action });
    const { failed } = await runBatchAction(connections, perform);
    finish(
      action,
      connections,
      failed.map(({ item }) => item),
    );
  };

  const finish = (action: BatchAction, connections: ConnectionConfig[], failed: ConnectionConfig[]) => {
    // Both change in one step, so the buttons are not enabled again with the old selection. If 2
    // of 5 connections fail, those 2 stay selected for another try and 3 are reported as done.
    tree.setState({ batchAction: undefined, selectedIds: new Set(failed.map(({ id }) => id)) });
    notifyBatchResult(action, connections.length - failed.length, failed.length);
  };

  /** Starts the sessions one after another, and then waits for all their servers together. */
  const connectSelected = async () => {
    const connections = selectedConnections(tree);
    tree.setState({ batchAction: "batchConnect" });
    // The promises are collected here and not awaited in the loop, so a slow server doesn't keep
    // the next session from starting.
    const outcomes: Promise<{ connection: ConnectionConfig; status: ConnectAndWaitResult["status"] }>[] = [];
    const { failed } = await runBatchAction(connections, (connection) =>
      connect(connection, (sessionId) =>
        outcomes.push(firstOutcome(sessionId).then(({ status }) => ({ connection, status }))),
      ),
    );
    // `groupBy` leaves out a status that nobody has, hence the empty defaults. Any other status
    // counts as a success by subtraction. Of 6 connections, let 1 fail to start, 1 end in an error
    // and 1 be closed: 5 remain, 2 of them failed, so 3 are reported as connected.
    const { closed = [], error = [] } = Object.groupBy(await Promise.all(outcomes), ({ status }) => status);
    // What the user has closed meanwhile counts neither as connected nor as failed.
    const remaining = connections.filter((connection) => !closed.some((outcome) => outcome.connection === connection));
    finish("batchConnect", remaining, [
      ...failed.map(({ item }) => item),
      ...error.map(({ connection }) => connection),
    ]);
  };

  const disconnectSelected = async () => {
    // Read before the question, so the number in the message is the number acted on, even if the
    // selection changes meanwhile.
    const connections = selectedConnections(tree);
    const message = t("connectionTree.batchDisconnectMessage", { num: connections.length });
    if (!(await confirm({ title: t("connectionTree.batchDisconnect"), message, startsOnCancel: true }))) return;
    await run("batchDisconnect", connections, (connection) => disconnect(connection, "connected", "connecting"));
  };

  const deleteSelected = async () => {
    const connections = selectedConnections(tree);
    const message = t("connectionTree.batchDeleteMessage", { num: connections.length });
    if (!(await confirm({ title: t("connectionTree.batchDelete"), message, danger: true }))) return;
    await run("batchDelete", connections, ({ id }) => useConnectionStore.getState().deleteConnection(id));
    // Called also when some deletions failed, since the others may have filled the trash.
    owner.onTrashChange();
  };

  // `action` picks the label and is compared with the running one, so just the button at work
  // spins while all of them are disabled.
  const button = (
    variant: "primary" | "ghost" | "danger",
    action: BatchAction | "batchExport" | "batchCancel",
    press: () => unknown,
  ): ReactNode => (
    <Button
      variant={variant}
      size="compact"
      loading={running === action}
      disabled={running !== undefined}
      onClick={() => void press()}
    >
      {t(`connectionTree.${action}`)}
    </Button>
  );
  return (
    <div
      role="toolbar"
      aria-label={t("connectionTree.selectedCount", { num: count })}
      aria-busy={running !== undefined}
      className="batch-bar"
    >
      <span className="batch-bar__count">{t("connectionTree.selectedCount", { num: count })}</span>
      {button("primary", "batchConnect", connectSelected)}
      {button("ghost", "batchDisconnect", disconnectSelected)}
      {button("ghost", "batchExport", () => exportSelected(tree))}
      {button("danger", "batchDelete", deleteSelected)}
      {button("ghost", "batchCancel", () => tree.setState({ selectedIds: new Set() }))}
      {dialog}
    </div>
  );
}

/** Returns them in the order in which they are shown, without those that another window has deleted. */
function selectedConnections(tree: Tree): ConnectionConfig[] {
  // Both stores are read at the moment of the call and not subscribed to, so a handler doesn't
  // work with the selection of an earlier render.
  const { selectedIds } = tree.getState();
  return collectNodesInDisplayOrder(useConnectionStore.getState()).flatMap(({ kind, value }) =>
    kind === "connection" && selectedIds.has(value.id) ? value : [],
  );
}

function notifyBatchResult(action: BatchAction, succeeded: number, failed: number): void {
  if (succeeded + failed === 0) return; // The user has closed them all meanwhile.
  const label = t(`connectionTree.${action}`);
  if (failed > 0) notify("warning", t("connectionTree.batchResultFailed", { label, succeeded, failed }));
  else notify("success", t("connectionTree.batchResultDone", { label, succeeded }));
}

/** Writes the records as they are held here, so that their secrets stay sealed. */
async function exportSelected(tree: Tree): Promise<void> {
  const { saveDialog, writeTextFile } = window.zyravik.system;
  const connections = selectedConnections(tree);
  try {
    const path = await saveDialog({
      title: t("connectionTree.batchExport"),
      defaultPath: `connections-${Date.now()}.json`,
      filters: [{ name: "JSON", extensions: ["json"] }],
    });
    // Without a chosen path nothing is written, and the early return keeps the selection.
    if (!path) return;
    await writeTextFile(path, JSON.stringify(connections, null, 2));
    notify("success", t("connectionTree.exportSuccess", { num: connections.length }));
  } catch (error) {
    notify("error", t("connectionTree.exportFailed", { message: errorMessage(error) || String(error) }));
  }
  // Reached after a successful write and after a failed one alike.
  tree.setState({ selectedIds: new Set() });
}
