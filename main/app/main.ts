import { enableCompileCache } from "node:module";
import path from "node:path";
import { showErrorBox } from "../../desktop/system.ts";
import { installCrashHandler } from "./logs.ts";
import { USER_DATA_DIR } from "./places.ts";

let isReady = false;
installCrashHandler({ isReady: () => isReady, showErrorBox });

// Everything else is loaded from here on: what fails then is recorded, and what was compiled before is at hand.
enableCompileCache(path.join(USER_DATA_DIR, "code-cache"));
const { startApplication } = await import("./start.ts");
await startApplication(() => {
  isReady = true;
});
