// Enables Node.js to store compiled code, which makes the next starts faster. This has to happen before the built core
// is loaded, so this file is not part of the build.
import { accessSync, constants } from "node:fs";
import { enableCompileCache } from "node:module";
import os from "node:os";
import path from "node:path";

try {
  // The directory must belong to the user. In a shared one, anybody could replace the code.
  enableCompileCache(path.join(os.homedir(), ".cache", "zyravik"));
} catch {
  // The account has no home directory. main.ts reports that.
}
try {
  accessSync(os.tmpdir(), constants.W_OK);
} catch {
  // It has gone with the shell or the disk that it was made for. The browser would not start without one.
  delete process.env.TMPDIR;
}
// The whole program shares these threads for file operations and name look-ups. Slow drives may block some of them.
process.env.UV_THREADPOOL_SIZE = "32";
await import("../../dist/core/main.js");
