// What was compiled at an earlier start is at hand from here on. This file stands outside of what is built, because it
// has to come before that.
import { enableCompileCache } from "node:module";
import os from "node:os";
import path from "node:path";

try {
  // In the user's own folder: what lies in a shared one could come from anybody.
  enableCompileCache(path.join(os.homedir(), ".cache", "zyravik"));
} catch {
  // An account without a home, which main.ts reports.
}
// File operations and name look-ups of the whole program share these threads. Each drive may keep a few of them waiting.
process.env.UV_THREADPOOL_SIZE = "32";
await import("../../dist/core/main.js");
