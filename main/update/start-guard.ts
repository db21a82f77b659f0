import { rmSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { isProcessAlive } from "../../desktop/processes.ts";
import type { MessageBoxOptions } from "../../desktop/types.ts";
import { type Language, languageIn } from "../utils/language.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { readInProgress, readUpdateFailure, stateFilesIn, type UpdateInProgressMarker } from "./state-files.ts";

const UPDATE_IN_PROGRESS_GRACE_MS = 120_000;
const LOOK_AGAIN_AFTER_MS = 500;

/** `box` is a message that the user must see before anything else. */
export type StartVerdict = { mayStart: true; box?: MessageBoxOptions } | { mayStart: false; box: MessageBoxOptions };

/** Prevents the application from starting while an installer is running. Warns once if an installer never finished. */
export function guardUpdateInProgress(dataDir: string): StartVerdict {
  const { inProgressPath, failurePath } = stateFilesIn(dataDir);
  const marker = readInProgress(inProgressPath);
  if (!marker) return { mayStart: true };
  const language = languageIn(dataDir);
  const hasFailed = readUpdateFailure(failurePath) !== null;
  if (!hasFailed && isInstalling(marker)) {
    return { mayStart: false, box: installingBox(language, marker.targetVersion) };
  }
  try {
    rmSync(inProgressPath, { force: true });
  } catch (error) {
    debugLog("updater", messageOf(error));
  }
  // The windows report a failed update, so no message is needed here.
  return hasFailed ? { mayStart: true } : { mayStart: true, box: abandonedBox(language, marker.heartbeatAt) };
}

/** An installer that was killed leaves its marker behind. */
function isInstalling({ heartbeatAt, installerPid }: UpdateInProgressMarker): boolean {
  const isRecent = Date.now() - heartbeatAt < UPDATE_IN_PROGRESS_GRACE_MS;
  return isRecent && (installerPid === undefined || isProcessAlive(installerPid));
}

/**
 * Completes with the installation; with false if the installer was killed, so that it will not start the application.
 */
export async function waitForInstaller(dataDir: string): Promise<boolean> {
  const { inProgressPath } = stateFilesIn(dataDir);
  for (;;) {
    const marker = readInProgress(inProgressPath);
    if (!marker) return true;
    if (!isInstalling(marker)) return false;
    await sleep(LOOK_AGAIN_AFTER_MS);
  }
}

function installingBox(language: Language, targetVersion?: string): MessageBoxOptions {
  if (language === "en-US") {
    return {
      type: "info",
      title: "Installing Update",
      message: `The update${targetVersion ? ` to v${targetVersion}` : ""} is being installed. Please wait`,
      detail: [
        "The application opens by itself afterwards.",
        "",
        "Do not start it again meanwhile, and do not turn off the computer.",
        "If it has not opened after a few minutes, download the installer from the website. Your configuration and " +
          "connections are kept.",
      ].join("\n"),
      buttons: ["OK"],
    };
  }
  return {
    type: "info",
    title: "正在安装更新",
    message: `正在安装更新${targetVersion ? `（v${targetVersion}）` : ""}，请稍候`,
    detail: [
      "更新完成后应用会自动打开。",
      "",
      "请不要重复启动，也不要关闭电脑或断电。",
      "如果几分钟后仍未自动打开，请从官网重新下载安装包（你的配置和连接数据不会丢失）。",
    ].join("\n"),
    buttons: ["知道了"],
  };
}

function abandonedBox(language: Language, heartbeatAt: number): MessageBoxOptions {
  const minutes = Math.max(1, Math.round((Date.now() - heartbeatAt) / 60_000));
  if (language === "en-US") {
    return {
      type: "warning",
      title: "Update May Be Incomplete",
      message: "The last update did not end properly",
      detail: [
        `It was last active about ${minutes} min ago.`,
        "",
        "If the application works, you can ignore this message.",
        "If it does not, download the installer from the website and install it again. Your configuration and " +
          "connections are kept.",
      ].join("\n"),
      buttons: ["Continue"],
    };
  }
  return {
    type: "warning",
    title: "上次更新可能未完成",
    message: "上次更新没有正常结束",
    detail: [
      `最后一次更新活动在约 ${minutes} 分钟前。`,
      "",
      "如果应用能正常使用，可以忽略本条提示；",
      "如果打不开或功能异常，请从官网重新下载安装包覆盖安装（你的配置和连接数据不会丢失）。",
    ].join("\n"),
    buttons: ["继续使用"],
  };
}
