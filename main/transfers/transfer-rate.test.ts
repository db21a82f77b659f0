import assert from "node:assert/strict";
import { after, test } from "node:test";
import { openStoredData } from "../../tests/support/stored-data.ts";

const data = await openStoredData();
after(data.remove);
const { registerTransferRateHandler } = await import("./transfer-rate.ts");
const { sshManager } = await import("../ssh/manager.ts");

test("the speed limit of the last start holds again, and a window can change it", async () => {
  await data.stores.settingsStore.change(({ sftp }) => Object.assign(sftp, { transferRateLimit: 5000 }));
  registerTransferRateHandler();
  const { sftp } = data.openBridgedPage().zyravik;
  await assert.rejects(sftp.setRateLimit(-1));
  assert.equal(sshManager.getTransferRateLimit(), 5000);
  await sftp.setRateLimit(700);
  assert.equal(sshManager.getTransferRateLimit(), 700);
  assert.equal(data.readJson("settings.json").sftp.transferRateLimit, 700);
});
