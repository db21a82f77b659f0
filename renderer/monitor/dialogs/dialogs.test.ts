import assert from "node:assert/strict";
import { test } from "node:test";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { createDefaultRecord } from "../../../main/monitor/default-record.ts";
import { waitForNotice } from "../../../tests/support/notices.ts";
import { openTabs } from "../../../tests/support/open-tabs.ts";
import { waitUntil } from "../../../tests/support/wait.ts";

/** A record whose processes are busy in the order given. */
function recordWith(pids: number[]) {
  const record = createDefaultRecord();
  const topProcesses = pids.map((pid, place) => {
    const names = { name: `p${pid}`, command: `p${pid}`, user: "root", state: "R", mem: "1M" };
    return { ...names, pid: String(pid), ppid: 1, cpu: String(90 - place), memBytes: 2 ** 20, vszKb: 0 };
  });
  return { ...record, memory: { ...record.memory, total: 2 ** 30 }, topProcesses };
}

test("a kill reaches the process that the pointer was on, and one that was never sent is no success", async (t) => {
  const { core, page } = await openTabs(t, { one: "connected", two: "connected" });
  await page.keyboard.press("Control+Shift+P");
  await page.getByText("Collecting process data...").waitFor();
  const rows = page.getByRole("table", { name: "Processes" }).locator("tbody tr[aria-label]");
  const shownPids = async () => (await rows.locator("td:first-child").allTextContents()).join();

  core.emit("monitor:data", "one", recordWith([11, 12, 13]));
  await rows.nth(1).getByRole("button", { name: "Kill -9" }).hover();
  core.emit("monitor:data", "one", recordWith([13, 12]));
  await page.getByText("2 processes").waitFor();
  assert.equal(await shownPids(), "11,12,13");
  await page.mouse.down();
  await page.mouse.up();
  const confirm = page.getByRole("button", { name: "Force Terminate" });
  await confirm.hover();
  await waitUntil(async () => (await shownPids()) === "13,12");

  // Another tab comes to the front behind the question.
  await page.getByRole("tab", { name: "two", includeHidden: true }).dispatchEvent("click");
  await page.getByText("Collecting process data...").waitFor();
  await confirm.click();
  await waitForNotice(page, "Failed to terminate process");
  const kills = core.callsOf("ssh:exec").filter(([, command]) => String(command).includes("kill"));
  assert.match(kills.join("\n"), /^one,[^\n]* kill -9 12 &&[^\n]*$/);
});

test("the process manager knows of a problem from before it was opened, and tries again", async (t) => {
  const { core, page } = await openTabs(t, { one: "connected" });
  await page.getByText("Collecting…").first().waitFor();
  core.emit("monitor:unavailable", "one", "process-silent");
  await waitForNotice(page, "The process sampling channel");
  await page.keyboard.press("Control+Shift+P");
  await page.getByText("Collection channel unavailable").getByRole("button", { name: "Refresh" }).click();
  await page.getByText("Collecting process data...").waitFor();
  await waitUntil(() => core.callsOf("monitor:restart").join() === "one");
});

test("processes from before a reconnection are not offered for a kill", async (t) => {
  const { core, page } = await openTabs(t, { one: "connected" });
  await page.keyboard.press("Control+Shift+P");
  core.emit("monitor:data", "one", recordWith([11]));
  await page.getByRole("row", { name: "p11" }).press("Enter");
  core.emit("ssh:retrying", "one", { attempts: 1, delay: 10 });
  const detail = page.getByRole("dialog", { name: "Process detail" });
  await detail.getByText("The session is not connected").waitFor();
  assert.ok(await detail.getByRole("button", { name: "Terminate" }).isDisabled());
  await page.keyboard.press("Escape");
  core.emit("ssh:connected", "one");
  await page.getByText("Collecting process data...").waitFor();
});

test("on a disconnected tab the dialogs say so, and ask the server nothing", async (t) => {
  const { core, page } = await openTabs(t, { one: "disconnected" });
  for (const card of ["Open system information", "Open process manager", "Open network monitor"]) {
    await page.getByLabel(card, { exact: true }).press("Enter");
    await page.getByRole("dialog").getByText("The session is not connected").waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("dialog").waitFor({ state: "detached" });
  }
  assert.deepEqual(core.callsOf("ssh:exec"), []);
});

test("the focus passes from a row that is gone to the next, without scrolling the list back", async (t) => {
  const { core, page } = await openTabs(t, { one: "connected" });
  await page.keyboard.press("Control+Shift+P");
  await page.getByText("Collecting process data...").waitFor();
  const pids = Array.from({ length: 80 }, (_, place) => place + 1);
  const row = (pid: number) => page.getByRole("row", { name: `p${pid}, PID ${pid}`, exact: true });
  core.emit("monitor:data", "one", recordWith(pids));
  await row(1).focus();
  core.emit("monitor:data", "one", recordWith(pids.slice(1)));
  await row(2).and(page.locator(":focus")).waitFor();

  await row(3).getByRole("button", { name: "Kill -9" }).focus();
  const list = page.locator(".windowed-table");
  const pastTwoRowsPx = 22.5 * 32; // the rows of the overscan, and the first two
  await list.evaluate((area, top) => area.scrollTo({ top }), pastTwoRowsPx);
  await row(4).locator(":focus").waitFor();
  assert.equal(await list.evaluate((area) => area.scrollTop), pastTwoRowsPx);
});

test("thousands of sockets scroll in a window of rows, and stay when a poll fails", async (t) => {
  const { core, page } = await openTabs(t, { one: "connected" });
  const sockets = Array.from({ length: 2000 }, (_, place) => `ESTAB 0 0 10.0.0.1:${place + 1} 10.0.0.2:9999`);
  core.handlers["ssh:exec"] = () => ["---ZV_TCP_TIER----tna", ...sockets, "---ZV_NET_MORE---"].join("\n");
  await page.locator(".monitor-network").press("Enter");
  await page.getByText("Too many results").waitFor();
  await page.getByText("Connections (≥2000)").waitFor();
  await page.getByRole("cell", { name: "2000", exact: true }).hover();
  await page.mouse.wheel(0, 100_000);
  const last = page.getByRole("cell", { name: "1", exact: true });
  await last.waitFor();
  assert.ok((await page.getByRole("row").count()) < 100);
  // Tab stops at the rows, because they have a menu.
  await page.getByRole("row", { name: "10.0.0.1:1 → 10.0.0.2:9999, Established" }).focus();

  core.handlers["ssh:exec"] = () => "";
  await page.getByText("Sampling failed").waitFor();
  assert.ok(await last.isVisible());
  assert.match(String(core.callsOf("ssh:exec").at(-1)), /for tier in -tna;/);
  core.handlers["ssh:exec"] = () => {
    throw coreFailure("命令的输出过多", { kind: "too-large" });
  };
  await page.getByRole("status").getByRole("button", { name: "Refresh" }).click();
  await page.getByText("Sampling failed: The command printed too much").waitFor();
  await waitUntil(() => String(core.callsOf("ssh:exec").at(-1)).includes("for tier in -tipna"));
});

test("figures of a server that has stalled look old in a dialog too, and one that is not known yet is no 0", async (t) => {
  const { core, page } = await openTabs(t, { one: "connected" });
  await page.keyboard.press("Control+Shift+P");
  const now = Date.now();
  await page.clock.setFixedTime(now);
  const record = recordWith([11]);
  const topProcesses = record.topProcesses.map((process) => ({ ...process, cpu: "-" }));
  core.emit("monitor:data", "one", { ...record, cpu: { ...record.cpu, timestamp: now }, topProcesses });
  const load = page.getByRole("row", { name: "p11" }).getByRole("cell").nth(3);
  await load.getByText(/^-$/).waitFor();
  const opacity = () => load.evaluate((cell) => getComputedStyle(cell).opacity);
  assert.equal(await opacity(), "1");
  await page.clock.setFixedTime(now + 11_000);
  await page.getByRole("dialog").getByText("Data stopped updating").waitFor();
  assert.ok(Number(await opacity()) < 1);
});

test("system information samples the CPU itself while the monitor's frames are missing", async (t) => {
  const { core, page } = await openTabs(t, { one: "connected" });
  let samples = 0;
  core.handlers["ssh:exec"] = (_: string, command: string) =>
    command.includes("/proc/stat") ? `cpu ${++samples * 25} 0 0 ${samples * 75}` : "";
  await page.locator(".monitor-overview").press("Enter");
  const dialog = page.getByRole("dialog");
  await dialog.getByText("failed to load: System info, Live metrics, Disk info").waitFor();
  await dialog.getByText("25%").waitFor();
  assert.doesNotMatch(await dialog.innerText(), /0\.00|0 ?B/, "what is not known is no 0");

  await waitUntil(() => {
    const cpu = { usage: 90, cores: [], timestamp: Date.now(), sampleWindowMs: 1000 };
    core.emit("monitor:data", "one", { ...createDefaultRecord(), cpu });
    return dialog.getByText("90%").isVisible();
  });
  await dialog.getByText("25%").waitFor();
});
