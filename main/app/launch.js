// What was compiled at an earlier start is at hand from here on. This file is plain JavaScript, because the first
// TypeScript file that is not at hand costs as much time as all others together.
import { enableCompileCache } from "node:module";
import os from "node:os";
import path from "node:path";

// In the user's own folder: what lies in a shared one could come from anybody.
enableCompileCache(path.join(os.homedir(), ".cache", "zyravik"));
await import("./main.ts");
