import assert from "node:assert/strict";
import { test } from "node:test";
import { MAX_TRANSFER_RATE_LIMIT } from "../../bridge/limits.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import { core } from "../../tests/support/page-globals.ts";
import { takeLegacyRateLimit } from "./legacy-rate-limit.ts";

test("an imported speed limit above the highest one does not keep the settings from loading", async () => {
  core.handlers["sftp:set-rate-limit"] = () => {};
  localStorage.setItem("zv.transferRateMBps", "999999");
  const { sftp } = await takeLegacyRateLimit(DEFAULT_SETTINGS);
  assert.equal(sftp.transferRateLimit, MAX_TRANSFER_RATE_LIMIT);
  assert.equal(localStorage.getItem("zv.transferRateMBps"), null);
});
