/*
 * Loads the trash from the store, keeps it as state for the page, and offers the actions that
 * restore, purge or empty it. Each action calls the store and then runs `load` again, so the list
 * shows what is stored rather than a local guess. All of them pass through `attempt`, which turns
 * a rejection into a notification. Actions on a single item also go through `actOn`, which lets
 * one at a time run for each id.
 */
import { useEffect, useRef, useState } from "react";
import type { ConnectionTrashItem } from "../../../bridge/records/connections.ts";
import type { Confirm } from "../../kit/question/confirm.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { t } from "../../texts/index.ts";

/**
 * Each of these is also the last part of a text key under `connectionManager`, so a new one needs
 * its text.
 */
type Failure = "loadTrashFailed" | "restoreFailed" | "deleteFailed" | "emptyFailed";

export type Trash = ReturnType<typeof useTrash>;

/** The deleted connections and folders, newest first, and what can be done to them. */
export function useTrash(confirm: Confirm) {
  const { store } = window.zyravik;
  const [items, setItems] = useState<ConnectionTrashItem[]>([]);
  const [isLoading, setLoading] = useState(false);
  const [loadFailure, setLoadFailure] = useState<string>();
  const [isEmptying, setEmptying] = useState(false);
  const [pendingIds, setPendingIds] = useState<ReadonlySet<string>>(new Set());
  /** Unlike the state above it changes at once, so that the second half of a double click does nothing. */
  const pending = useRef(new Set<string>());

  const load = async () => {
    setLoading(true);
    // A success returns undefined and so clears an earlier failure. A failed load leaves `items`
    // as they were.
    setLoadFailure(await attempt("loadTrashFailed", async () => setItems(await store.getConnectionTrash())));
    setLoading(false);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the manager opens
  useEffect(() => void load(), []);

  /** Does nothing while another action on the item is in flight. */
  const actOn = async (trashId: string, failure: Failure, action: () => Promise<unknown>) => {
    if (pending.current.has(trashId)) return;
    pending.current.add(trashId);
    // React compares state by identity, so the changed set has to be copied for the page to render
    // again.
    setPendingIds(new Set(pending.current));
    await attempt(failure, action);
    pending.current.delete(trashId);
    setPendingIds(new Set(pending.current));
  };

  const restore = (trashId: string) =>
    actOn(trashId, "restoreFailed", async () => {
      await useConnectionStore.getState().changeInCore(() => store.restoreConnectionTrash(trashId));
      await load();
      notify("success", t("connectionManager.restoreSuccess"));
    });

  const purge = async (trashId: string, name: string) => {
    const title = t("connectionManager.purgeTitle");
    // The question comes before `actOn`, so the row is not marked as pending while the user
    // decides.
    if (!(await confirm({ title, message: t("connectionManager.purgeMessage", { name }), danger: true }))) return;
    await actOn(trashId, "deleteFailed", async () => {
      await store.deleteConnectionTrash(trashId);
      await load();
    });
  };

  const empty = async () => {
    const title = t("connectionManager.emptyTrash");
    if (!(await confirm({ title, message: t("connectionManager.emptyTrashMessage"), danger: true }))) return;
    setEmptying(true);
    await attempt("emptyFailed", async () => {
      await store.emptyConnectionTrash();
      await load();
    });
    setEmptying(false);
  };

  return { items, isLoading, loadFailure, isEmptying, pendingIds, load, restore, purge, empty };
}

/** Notifies the user of a failure, and returns its message. */
async function attempt(failure: Failure, action: () => Promise<unknown>): Promise<string | undefined> {
  // Callers reset their flags right after awaiting this, without a `finally`, so a failed action
  // has to end in a return value and not in a rejection.
  try {
    await action();
    return undefined;
  } catch (error) {
    const message = t(`connectionManager.${failure}`, { message: errorMessage(error) || String(error) });
    notify("error", message);
    return message;
  }
}
