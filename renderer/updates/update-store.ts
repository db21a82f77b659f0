/*
 * Keeps the update state of one window and leads it from check through download to installation.
 * Each operation looks at the current phase first and returns early when it does not fit, then
 * calls the updater and stores the outcome. The updater's events write to the same store, so a
 * window also follows work that another one began. Download and installation rely on what earlier
 * steps left there: the info of the check and the path of the package.
 */
import { create } from "zustand";
import { kindOf } from "../../bridge/error-kinds.ts";
import type { UpdateCheckResult, UpdateProgressEvent } from "../../bridge/records/services.ts";
import { useAppStore } from "../state/app-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { t } from "../texts/index.ts";
import { friendlyUpdateFailureReason } from "./failure-reason.ts";

export type UpdatePhase = "idle" | "checking" | "available" | "downloading" | "downloaded" | "installing" | "error";

export interface UpdateState {
  phase: UpdatePhase;
  /** What the last check found. */
  info: UpdateCheckResult | null;
  /** Of the download, 0 to 100. */
  progress: number;
  error: string;
  packagePath: string;
  /** When a check last found no update; 0 when none did. */
  checkedAt: number;
}

const DOWNLOADED_NOTICE_MS = 10_000;
const INITIAL_STATE: UpdateState = { phase: "idle", info: null, progress: 0, error: "", packagePath: "", checkedAt: 0 };

/** Where the update stands for this window. No operation throws: a failure becomes the phase "error". */
export const useUpdateStore = create<UpdateState>(() => INITIAL_STATE);
const { getState, setState } = useUpdateStore;

export const isUpdating = (phase: UpdatePhase): boolean => phase === "downloading" || phase === "installing";
/**
 * The state is merged, so info and packagePath survive a failure, and a retry can download again
 * without a new check.
 */
const fail = (error: string) => setState({ phase: "error", progress: 0, error });

export async function checkForUpdates(): Promise<UpdateCheckResult | null> {
  // A check now would replace the phase of the running work with "checking", so the caller gets
  // the info already known.
  if (isUpdating(getState().phase)) return getState().info;
  setState({ phase: "checking", error: "" });
  try {
    const info = await window.zyravik.updater.check();
    // The error is tested first, so a result that carries one never counts as an available update.
    if (info.error) setState({ phase: "error", info, progress: 0, error: describeCheckError(info) });
    else if (info.hasUpdate) setState({ phase: "available", info, progress: 0, error: "" });
    else setState({ ...INITIAL_STATE, checkedAt: Date.now() });
    return info;
  } catch (error) {
    const text = t("update.checkFailedUnknown", { reason: errorMessage(error) });
    // Clearing info makes the retry of the pill a new check instead of a download based on an
    // older result.
    setState({ phase: "error", info: null, progress: 0, error: text });
    return null;
  }
}

function describeCheckError({ errorKind, error = "" }: UpdateCheckResult): string {
  if (errorKind === "network") return t("update.checkFailedNetwork");
  if (errorKind === "signature") return t("update.checkFailedSignature");
  if (errorKind === "manifest") return t("update.checkFailedManifest");
  return t("update.checkFailedUnknown", { reason: errorMessage(error) });
}

export async function downloadUpdate(): Promise<void> {
  const { info, phase } = getState();
  // The phase "error" is let through on purpose, since a retry starts from there.
  if (!info?.hasUpdate || isUpdating(phase) || phase === "downloaded") return;
  if (!info.url || !info.sha256) return fail(t("update.infoIncomplete"));
  setState({ phase: "downloading", progress: 0, error: "" });
  try {
    const packagePath = await window.zyravik.updater.download(info.url, info.sha256);
    setState({ phase: "downloaded", progress: 100, packagePath });
    const message = t("update.downloadedNotice", { version: info.version });
    useAppStore.getState().addNotification({ type: "success", message, duration: DOWNLOADED_NOTICE_MS });
  } catch (error) {
    fail(friendlyUpdateFailureReason(errorMessage(error)));
  }
}

export async function installUpdate(): Promise<void> {
  const { info, phase, packagePath } = getState();
  // Only a finished download can be installed. This also makes a second press harmless, because
  // the first has already set "installing".
  if (phase !== "downloaded" || !info) return;
  if (!packagePath) return fail(t("update.packageMissing"));
  setState({ phase: "installing", progress: 100 });
  try {
    await window.zyravik.updater.install(packagePath);
  } catch (error) {
    // The user has cancelled the restart to finish his work first.
    if (kindOf(error) === "cancelled") setState({ phase: "downloaded" });
    else fail(friendlyUpdateFailureReason(errorMessage(error)));
  }
}

/** Follows a download or an installation, whichever window has started it. */
export const bindUpdaterProgress = (): (() => void) => window.zyravik.updater.onProgress(showProgress);

function showProgress(event: UpdateProgressEvent): void {
  switch (event.stage) {
    case "downloading":
      // A percentage of 120 is stored as 100, and a negative one as 0.
      setState({ phase: "downloading", progress: Math.min(100, Math.max(0, event.percent)) });
      break;
    case "downloaded":
      // This window may never have checked or downloaded anything itself, and installUpdate needs
      // both info and packagePath, so the event has to bring them.
      setState({ phase: "downloaded", progress: 100, error: "", info: event.info, packagePath: event.packagePath });
      break;
    case "done":
      // The pill has no action in "installing", so it stays disabled from here on unless another
      // event or result changes the phase.
      setState({ phase: "installing", progress: 100 });
      break;
    case "error":
      fail(event.message ? friendlyUpdateFailureReason(errorMessage(event.message)) : t("update.failed"));
  }
}
