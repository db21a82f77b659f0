import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { basename } from "node:path";
import { test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { createHome, startApplication } from "./support/browser.ts";
import { connectInEnglish } from "./support/connected-window.ts";
import { startDisplay } from "./support/display.ts";
import { dropFiles } from "./support/drop-files.ts";
import { giveToOrdinaryAccount } from "./support/ordinary-account.ts";
import { seededRandom } from "./support/seeded-random.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { assertCopied, createPlaces, namesIn } from "./support/transfers.ts";
import { waitUntil } from "./support/wait.ts";

const QUITS = Number(process.env.TEST_CUTS ?? 1);
const hasStagingFile = ({ targetDir }: { targetDir: string }) =>
  namesIn(targetDir).some((name) => name.endsWith(".part"));

test("a quit counts the transfers and keeps what they need to go on; a kill leaves the targets whole", async (t) => {
  const random = seededRandom(t);
  const [server, display, home] = [await startSshServer(t), await startDisplay(t), createHome(t)];
  const connection = server.connection();
  const content = randomBytes(20_000_000);
  const up = createPlaces(server, { item: content }, { item: "old" });
  const down = createPlaces(server, { item: content }, { item: "old" });
  giveToOrdinaryAccount(down.targetDir);
  const files = Array.from({ length: 60 }, (_, index) => [`item/${index}`, randomBytes(100_000)]);
  const folder = createPlaces(server, Object.fromEntries(files));

  /**
   * Starts the application and, in it, the three transfers: from their beginning, or where the last start left them.
   */
  async function run(isResumed: boolean, bytesPerSecond: number, hasFolder = true) {
    const application = await startApplication(t, { display, home });
    const page = await application.mainPage();
    const started = await page.evaluateHandle(
      async (given) => {
        const { ssh, sftp } = window.zyravik;
        const connected = new Promise((resolve) => ssh.onConnected(resolve));
        const id = await ssh.connect(given.connection);
        await Promise.all([connected, sftp.setRateLimit(given.bytesPerSecond)]);
        const moving = new Set<string>();
        sftp.onTransferProgress((item) => item.transferred > (item.resumeOffset ?? 0) && moving.add(item.id));
        const results = Promise.all([
          given.isResumed ? sftp.resume(id, "up") : sftp.upload(id, given.up.from, given.up.to, "up"),
          given.isResumed
            ? sftp.resume(id, "down")
            : sftp.download(id, given.down.from, given.down.to, "down", false, false),
          given.hasFolder && sftp.upload(id, given.folder.from, given.folder.to, "folder", "incremental"),
        ]);
        return { results, moving };
      },
      { connection, isResumed, bytesPerSecond, hasFolder, up, down, folder },
    );
    const moves = () => waitUntil(() => started.evaluate(({ moving }) => moving.size === 2));
    return { application, page, moves, results: () => started.evaluate(({ results }) => results) };
  }
  const assertTargetsOld = () => assert.ok([up, down].every(({ to }) => readFileSync(to, "latin1") === "old"));

  for (let quit = 0; quit < QUITS; quit++) {
    const { application, page, moves } = await run(quit > 0, 100_000);
    await moves();
    await waitUntil(() => hasStagingFile(folder));
    await page.evaluate(() => window.zyravik.window.requestAppQuit());
    await page.getByText(/3 个.*传输/).waitFor();
    await sleep(random(300));
    const confirm = page.getByRole("button", { name: "退出", exact: true });
    await confirm.click().catch(() => {}); // The page may go before the click has ended.
    assert.equal(await application.exitCode, 0);
    assertTargetsOld();
  }

  const killed = await run(true, 100_000, false);
  await killed.moves();
  killed.application.process.kill("SIGKILL");
  await killed.application.exitCode;
  assertTargetsOld();

  const last = await run(true, 0);
  assert.deepEqual(await last.results(), [{ ok: true }, { ok: true }, { ok: true }]);
  for (const places of [up, down, folder]) await assertCopied(places);
});

test("a folder upload that a quit has cut off is one row, and its notice completes it", async (t) => {
  const [server, display, home] = [await startSshServer(t), await startDisplay(t), createHome(t)];
  const connection = server.connection();
  const files = Array.from({ length: 40 }, (_, index) => [`item/${index}`, randomBytes(50_000)]);
  const places = createPlaces(server, Object.fromEntries(files));
  const limitSpeed = (bytesPerSecond: number) => window.zyravik.sftp.setRateLimit(bytesPerSecond);

  const first = await startApplication(t, { display, home });
  const page = await first.mainPage();
  await connectInEnglish(page, connection);
  await page.evaluate(limitSpeed, 300_000);
  await page.locator(`[role=grid] [data-path="${server.home}/${basename(places.root)}"]`).dblclick();
  await page.locator(`[role=grid] [data-path="${places.targetDir}"]`).dblclick();
  await page.getByText("This directory is empty").waitFor();
  await dropFiles(page.locator("[role=grid]"), [places.from]);
  await waitUntil(() => namesIn(places.targetDir).length > 3);
  await page.evaluate(() => window.zyravik.window.requestAppQuit());
  await page
    .getByRole("button", { name: "Quit", exact: true })
    .click()
    .catch(() => {}); // The page may go before.
  await first.exitCode;

  const next = await (await startApplication(t, { display, home })).mainPage();
  await next.evaluate(limitSpeed, 0);
  await next.getByRole("button", { name: "New tab", exact: true }).click();
  await next.getByRole("button", { name: `Connect ${connection.name}` }).click();
  await next.locator(".notice", { hasText: "1 transfer not finished yet" }).getByText("Continue").click();
  await next.locator(".notice", { hasText: "Uploaded item" }).waitFor();
  await assertCopied(places);
});
