import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { openConnectedWindow } from "./support/connected-window.ts";
import { patientTimeoutScript } from "./support/patient-timeout.ts";
import { startSshServer, USER_ID } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

/** A process of the server's user that is busy enough to be listed among the first 200. */
async function startVictim(t: TestContext, name: string) {
  const script = `
    process.title = "${name}";
    process.setgid(${USER_ID});
    process.setuid(${USER_ID});
    setInterval(() => { for (const end = Date.now() + 10; Date.now() < end; ); }, 100);
    console.log("ready");`;
  const child = spawn(process.execPath, ["-e", script]);
  t.after(() => child.kill("SIGKILL"));
  await once(child.stdout, "data");
  return child;
}

test("keys, panel and menu open the server's dialogs, and a process is found, inspected and ended", async (t) => {
  const config: string[] = [];
  const server = await startSshServer(t, { config });
  writeFileSync(join(server.home, "timeout"), patientTimeoutScript(), { mode: 0o755 });
  config.push(`SetEnv PATH=${server.home}:${process.env.PATH}`);
  await server.stop();
  await server.start();
  const victim = await startVictim(t, "victim");
  const { page } = await openConnectedWindow(t, server.connection());
  const dialog = (name: string) => page.getByRole("dialog", { name });

  await page.keyboard.press("Control+Shift+P");
  await page.getByPlaceholder("Search processes...").fill(String(victim.pid));
  await page.getByRole("row", { name: `victim, PID ${victim.pid}` }).press("Shift+F10");
  await page.getByRole("menuitem", { name: "View details" }).press("Enter");
  const detail = dialog(`Process detail: victim (PID: ${victim.pid})`);
  await detail.getByRole("cell", { name: String(process.pid), exact: true }).waitFor();
  await detail.getByRole("button", { name: "Terminate" }).click();
  await dialog("Terminate Process").getByRole("button", { name: "Terminate" }).click();
  await waitUntil(() => victim.signalCode);
  assert.equal(victim.signalCode, "SIGTERM");
  await detail.waitFor({ state: "detached" });
  await page.getByRole("row", { name: `victim, PID ${victim.pid}` }).waitFor({ state: "detached" });
  await page.keyboard.press("Escape");

  await page.locator(".monitor-overview").press("Enter");
  await dialog("System Info").getByRole("definition").getByText(hostname()).waitFor();
  await dialog("System Info").getByRole("progressbar", { name: "CPU" }).waitFor();
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Menu", exact: true }).click();
  for (const name of ["Tools", "Network Monitor"]) await page.getByRole("menuitem", { name }).click();
  await page.getByPlaceholder("Filter by address").fill(String(server.port));
  await dialog("Network Monitor").getByRole("cell", { name: "Listening" }).first().waitFor();
});
