import { showErrorBox } from "../../desktop/system.ts";
import { confirmStartToInstaller, isInstallerWaiting } from "../update/first-start.ts";
import { installCrashHandler } from "../utils/logs.ts";

let isReady = false;
installCrashHandler({
  isReady: () => isReady,
  // A box would keep the process alive, and with it the installer from rolling back.
  showErrorBox: (title, text) => (isInstallerWaiting() ? undefined : showErrorBox(title, text)),
});

// Everything else is loaded from here on, so that what fails then is recorded.
const { startApplication } = await import("./start.ts");
await startApplication(() => {
  isReady = true;
  confirmStartToInstaller();
});
