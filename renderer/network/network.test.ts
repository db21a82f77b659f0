import assert from "node:assert/strict";
import { test } from "node:test";
import type { GeoLookupResult } from "../../bridge/records/monitoring.ts";
import { EMPTY_FULL } from "../../main/network/geo/services.ts";
import { waitForNotice } from "../../tests/support/notices.ts";
import { StandInCore } from "../../tests/support/stand-in-core.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { openWorkbenchPage } from "../../tests/support/workbench-page.ts";
import { findAddress } from "./ip-detail/find-address.ts";
import { formatTimezone } from "./ip-detail/time-zones.ts";

// Brackets, ports and leading zeros fall away, and an IPv6 address comes out shortened.
test("an address is found in what the user pastes", () => {
  for (const [text, address] of [
    ["[2001:DB8:0:0::1]:22", "2001:db8::1"],
    ["010.001.002.003", "10.1.2.3"],
    ["see 1.2.3.4:80 here", "1.2.3.4"],
    ["fe80::1%eth0", ""],
    ["256.1.1.1", ""],
    ["1.2.3.1234", ""],
    ["db.example", ""],
  ] as const) {
    assert.equal(findAddress(text), address, text);
  }
});

test("a time zone is named with its offset", () => {
  assert.equal(formatTimezone("Asia/Shanghai", "en-US"), "Asia/Shanghai (UTC+8)");
  assert.equal(formatTimezone("America/Argentina/Buenos_Aires", "zh-CN"), "美洲/Argentina（UTC-3）");
  // An unknown zone comes back unchanged, without an offset.
  assert.equal(formatTimezone("No_Such/constructor", "zh-CN"), "No_Such/constructor");
});

test("an address is looked up, pinged, exported and traced", async (t) => {
  const core = new StandInCore();
  // Held open until a second lookup has been answered, so that the reply for the own address comes
  // too late.
  const ownAddress = Promise.withResolvers<GeoLookupResult>();
  const geo = { ...EMPTY_FULL, city: "Hangzhou", org: "Aliyun Computing", as: "AS64500 Example", hosting: true };
  const failure = "ping: Operation not permitted";
  // The first reply goes to the single ping of the looked-up address, the other four to the run in
  // the dialog.
  const replies = [{ latency: 7 }, { latency: 12.345 }, { latency: -1, failure }, { latency: -1 }, { latency: 250 }];
  core.handlers["system:geoip-lookup"] = (query) => (query ? { ...geo, query } : ownAddress.promise);
  // With the replies used up, the next probe stays in flight, so the run holds still until it is
  // stopped.
  core.handlers["system:local-ping"] = () =>
    replies.length > 0 ? { ttl: 57, ...replies.shift() } : new Promise(() => {});
  core.handlers["system:save-dialog"] = () => "/tmp/ping.csv";
  core.handlers["system:write-text-file"] = () => {};
  core.handlers["system:local-trace-start"] = () => "trace_1";
  core.handlers["system:local-trace-stop"] = () => {};
  const { page } = await openWorkbenchPage(t, { core });
  const press = (name: string) => page.getByRole("dialog").getByRole("button", { name, exact: true }).click();
  await page.locator(".app-menu__trigger").click();
  for (const name of ["工具", "IP 查询"]) await page.getByRole("menuitem", { name }).click();

  await press("检测本机 IP");
  await page.getByRole("textbox", { name: "IP 地址" }).fill("[2a00:0::1]:22");
  await page.keyboard.press("Enter");
  await page.getByText("阿里云 · Aliyun Computing").waitFor();
  ownAddress.resolve({ ...geo, query: "20.0.0.1", city: "Too late" });
  await page.getByText("7 ms").waitFor();

  await page.locator(".ip-detail .ui-ip-actions button").first().click();
  // Of the four probes one was never sent and does not count. One of the other three is lost: 1 /
  // 3 gives 33%. After the third probe it was still 50%, so this also waits for the fourth.
  await page.locator(".ping-dialog__statistics").getByText("33%").waitFor();
  await page.getByRole("row", { name: `2 失败 - ${failure}` }).waitFor();
  await press("停止");
  await press("导出 CSV");
  await waitForNotice(page, "已导出");
  assert.deepEqual(core.callsOf("system:local-ping")[1], ["2a00::1"]);
  assert.match(JSON.stringify(core.callsOf("system:save-dialog")), /ping-2a00__1-\d+\.csv/);
  assert.equal(
    core.callsOf("system:write-text-file")[0]?.[1],
    "seq,latency,ttl\r\n1,12.345,57\r\n2,0,0\r\n3,0,0\r\n4,250,57",
  );

  await press("路由跟踪");
  await page.locator(".ping-dialog__target input").fill(" db.example ");
  await page.keyboard.press("Enter");
  await waitUntil(() => core.callsOf("system:local-trace-start").length > 0);
  // The same hop is reported twice, and the row below must keep the first address.
  for (const ip of ["10.0.0.1", "10.0.0.2"]) {
    core.emit("system:local-trace-data", { hop: 1, host: ip, ip, latencies: [0.5, -1] });
  }
  // 0.5 rounds up to 1 ms, -1 is an unanswered probe, and the third has no result yet.
  await page.getByRole("row", { name: "1 10.0.0.1 1ms * -" }).waitFor();
  await page.keyboard.press("Escape");
  await waitUntil(() => core.callsOf("system:local-trace-stop").length > 0);
  assert.deepEqual(core.callsOf("system:local-trace-start"), [["db.example"]]);
});
