import { showErrorBox } from "../../desktop/system.ts";
import { installCrashHandler } from "../utils/logs.ts";

let isReady = false;
installCrashHandler({ isReady: () => isReady, showErrorBox });

// Everything else is loaded from here on, so that what fails then is recorded.
const { startApplication } = await import("./start.ts");
await startApplication(() => {
  isReady = true;
});
