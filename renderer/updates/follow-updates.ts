/*
 * Sets up the update work of a window and returns the function that ends it. It subscribes to the
 * updater's events, loads the service information into its store, reports a failure left by an
 * earlier update and, after a delay, makes the first check. That check waits for the service
 * information, because the store decides whether there is an update service to ask.
 */
import { useAppStore } from "../state/app-store.ts";
import { logFailure } from "../state/page-log.ts";
import { t } from "../texts/index.ts";
import { friendlyUpdateFailureReason } from "./failure-reason.ts";
import { useServiceStore } from "./service-store.ts";
import { bindUpdaterProgress, checkForUpdates } from "./update-store.ts";

const FIRST_CHECK_DELAY_MS = 5000;
const ROLLED_BACK_NOTICE_MS = 30_000;
const REINSTALL_NOTICE_MS = 60_000;

/** Tells how the last update failed, and looks for the next one. The function returned ends it. */
export function followUpdates(): () => void {
  const unbind = bindUpdaterProgress();
  const log = (error: unknown) => logFailure("updates", error);
  // A failed call is logged here, so the promise still fulfils. The store then keeps its default,
  // which allows the check.
  const service = window.zyravik.updater.getService().then(useServiceStore.setState, log);
  reportLastFailure().catch(log);
  const timer = setTimeout(async () => {
    await service;
    if (useServiceStore.getState().hasUpdateService) void checkForUpdates();
  }, FIRST_CHECK_DELAY_MS);
  return () => {
    clearTimeout(timer);
    unbind();
  };
}

async function reportLastFailure(): Promise<void> {
  const { getFailure, clearFailure } = window.zyravik.updater;
  const failure = await getFailure();
  if (!failure) return;
  // If clearing fails, the notice is skipped and the caller logs the error.
  await clearFailure(); // only the first window shows it
  const values = { version: failure.targetVersion, reason: friendlyUpdateFailureReason(failure.reason) };
  const { addNotification } = useAppStore.getState();
  if (failure.rolledBack) {
    addNotification({
      type: "warning",
      message: t("update.lastFailureRolledBack", values),
      duration: ROLLED_BACK_NOTICE_MS,
    });
  } else {
    addNotification({
      type: "error",
      message: t("update.lastFailureNeedReinstall", values),
      duration: REINSTALL_NOTICE_MS,
    });
  }
}
