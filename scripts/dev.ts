import { type ChildProcess, spawn } from "node:child_process";
import { watch } from "node:fs";
import net from "node:net";
import path from "node:path";
import { createServer } from "vite";

/** Runs the application for its developers: edits of the page show at once, edits of the core start it again. */
const root = path.dirname(import.meta.dirname);
const CORE_FOLDERS = ["main", "bridge", "desktop"];
const SETTLE_MS = 200;

const port = await findFreePort();
// The page is loaded from the application's own address, so it has to be told the address of the server that sends the
// changes.
const pages = await createServer({
  configFile: path.join(root, "vite.config.ts"),
  server: { host: "127.0.0.1", port, strictPort: true, ws: { protocol: "ws", host: "127.0.0.1", clientPort: port } },
});
await pages.listen();
const address = `http://127.0.0.1:${port}/`;
// The application waits only a moment for an answer before it shows the built page instead. While the server compiles
// what the page needs, it may not answer for seconds, so it does that first.
await fetch(address);
await pages.warmupRequest("/main.tsx");
await pages.waitForRequestsIdle();

let isRestarting = false;
let core = startCore();
let timer: NodeJS.Timeout | undefined;
for (const folder of CORE_FOLDERS) {
  watch(path.join(root, folder), { recursive: true }, (_, file) => {
    if (!file?.endsWith(".ts") || file.endsWith(".test.ts")) return;
    clearTimeout(timer);
    timer = setTimeout(() => {
      console.log(`${path.join(folder, file)} has changed: starting again …`);
      isRestarting = true;
      core.kill("SIGTERM");
    }, SETTLE_MS);
  });
}
// An interrupt reaches the core too, and this process ends with it.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => core.kill("SIGTERM"));

function startCore(): ChildProcess {
  const child = spawn(process.execPath, [path.join(root, "main/app/main.ts"), ...process.argv.slice(2)], {
    stdio: "inherit",
    env: { ...process.env, ZYRAVIK_DEV_SERVER_URL: address },
  });
  child.on("exit", (code) => {
    if (!isRestarting) process.exit(code ?? 1);
    isRestarting = false;
    core = startCore();
  });
  return child;
}

function findFreePort(): Promise<number> {
  return new Promise((resolve, reject) => {
    const server = net.createServer().on("error", reject);
    server.listen(0, "127.0.0.1", () => {
      const address = server.address() as net.AddressInfo;
      server.close(() => resolve(address.port));
    });
  });
}
