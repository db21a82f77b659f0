import { showErrorBox } from "../../desktop/system.ts";
import { confirmStartToInstaller, isInstallerWaiting } from "../update/first-start.ts";
import { installCrashHandler } from "../utils/logs.ts";

let isReady = false;
installCrashHandler({
  isReady: () => isReady,
  // An error box would keep this process running, and the installer waits for its end before it rolls back.
  showErrorBox: (title, text) => (isInstallerWaiting() ? undefined : showErrorBox(title, text)),
});

// Everything else is loaded from here on, so that what fails then is recorded.
const { startApplication } = await import("./start.ts");
await startApplication(() => {
  isReady = true;
  confirmStartToInstaller();
});
