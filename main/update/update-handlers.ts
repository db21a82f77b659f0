import { rm } from "node:fs/promises";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerAnnouncement, registerHandle } from "../ipc/frame.ts";
import { onPageGone, sendToPage } from "../ipc/pages.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { mayApplicationClose } from "../windows/closing.ts";
import { forceQuit } from "../windows/quitting.ts";
import { registerDrawnHandler } from "./drawn-window.ts";
import { submitFeedback } from "./feedback.ts";
import { registerProgressHandlers } from "./progress-window.ts";
import { officialWebsite, resolveUpdateUrl, serviceEndpoint } from "./service.ts";
import { readUpdateFailure, stateFilesIn } from "./state-files.ts";
import { Updater } from "./updater.ts";

/** Shared by all windows and the core itself. */
export const updater = new Updater();

/** Long enough for the windows to show that the installation has begun. */
const QUIT_DELAY_MS = 500;

/** Registers the handlers for updates and feedback, which are everything that uses the maker's service. */
export function registerUpdateIpcHandlers(): void {
  const { failurePath, progressPath } = stateFilesIn(getStoreDir());
  forwardProgress();
  registerProgressHandlers(progressPath);
  registerDrawnHandler();

  registerHandle(IPC_CHANNELS.UPDATER_GET_SERVICE, () => ({
    hasUpdateService: resolveUpdateUrl() !== "",
    hasFeedbackService: serviceEndpoint("feedback") !== "",
    website: officialWebsite(),
  }));
  registerHandle(IPC_CHANNELS.UPDATER_CHECK, () => updater.check());
  registerHandle(IPC_CHANNELS.UPDATER_DOWNLOAD, (_event, url, sha256) => updater.download(url, sha256));
  registerHandle(IPC_CHANNELS.UPDATER_INSTALL, async ({ window }, packagePath) => {
    await updater.install(packagePath, () => mayApplicationClose(window));
    setTimeout(forceQuit, QUIT_DELAY_MS);
  });
  registerHandle(IPC_CHANNELS.UPDATER_GET_FAILURE, () => readUpdateFailure(failurePath));
  registerHandle(IPC_CHANNELS.UPDATER_CLEAR_FAILURE, () =>
    rm(failurePath, { force: true }).catch((error) => debugLog("updater", messageOf(error))),
  );
  registerHandle(IPC_CHANNELS.FEEDBACK_SUBMIT, (_event, input) => submitFeedback(input));
}

function forwardProgress(): void {
  const subscribers = new Set<number>();
  registerAnnouncement(IPC_CHANNELS.UPDATER_ON_PROGRESS, ({ windowId }, isListening) => {
    if (isListening) subscribers.add(windowId);
    else subscribers.delete(windowId);
  });
  onPageGone((windowId) => subscribers.delete(windowId));
  updater.onProgress((event) => {
    for (const windowId of subscribers) sendToPage(windowId, IPC_CHANNELS.UPDATER_ON_PROGRESS, event);
  });
}
