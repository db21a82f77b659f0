import os from "node:os";
import { showErrorBox } from "../../desktop/system-boxes.ts";
import { confirmStartToInstaller, isInstallerWaiting } from "../update/first-start.ts";
import { installCrashHandler } from "../utils/logs.ts";
import { endFailedStart } from "./failed-start.ts";

let isReady = false;
installCrashHandler({
  isReady: () => isReady,
  // An error box would keep this process running, and the installer waits for its end before it rolls back.
  showErrorBox: (title, text) => (isInstallerWaiting() ? undefined : showErrorBox(title, text)),
});

if (!hasHome()) {
  const reasons = {
    "zh-CN": "此账户没有主目录，请设置环境变量 HOME。",
    "en-US": "This account has no home directory. Set the environment variable HOME.",
  };
  await endFailedStart(reasons, ["zh-CN", "en-US"]); // the settings cannot be read
}

// Everything else is loaded only now, so that the crash handler records any failure.
const { startApplication } = await import("./start.ts");
await startApplication(() => {
  isReady = true;
  confirmStartToInstaller();
});

/** A user id without an account has a home directory only if the environment variable names one. */
function hasHome(): boolean {
  try {
    return os.homedir() !== "";
  } catch {
    return false;
  }
}
