import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import { createHome, startApplication } from "./support/browser.ts";
import { waitUntil } from "./support/wait.ts";

const login = { type: "ssh", host: "127.0.0.1", port: 22, username: "u", authMethod: "password" } as const;

test("what the window stored is there after the core was killed, and can be opened", async (t) => {
  const home = createHome(t);
  const first = await startApplication(t, { home });
  const page = await first.mainPage();
  await page.getByText("新建连接").first().waitFor();
  const status = await page.evaluate(async (connection) => {
    const { store, system, keystore, vault } = window.zyravik;
    const password = await system.encryptPassword("login-secret");
    await store.saveConnection({ ...connection, id: "c", name: "server", password, folderId: "f" });
    await store.saveFolders([{ id: "f", name: "folder", parentId: null, expanded: true }]);
    await store.saveQuickCommandAll(
      [{ id: "q", name: "list", command: "ls", parameters: [], createdAt: 1, groupId: "g" }],
      [{ id: "g", name: "group", expanded: true }],
    );
    await store.saveColorSchemes((await store.getColorSchemes()).slice(0, 3));
    await store.appendCommandHistory([{ cmd: "uptime", sessionId: "s", sessionName: "server", time: 1 }]);
    await keystore.generate("key", "ed25519", 256);
    const settings = await store.getSettings();
    await store.saveSettings({ ...settings, proxy: { ...settings.proxy, password: "proxy-secret" } });
    return vault.status();
  }, login);
  assert.deepEqual([status.configured, status.unlocked, status.deviceCount], [true, true, 1]);
  first.process.kill("SIGKILL");
  await first.exitCode;
  for (const name of readdirSync(path.join(home, "data")).filter((file) => file.endsWith(".json"))) {
    assert.doesNotMatch(readFileSync(path.join(home, "data", name), "utf8"), /-secret|PRIVATE KEY/, name);
  }

  const second = await startApplication(t, { home });
  const restarted = await second.mainPage();
  await restarted.getByText("新建连接").first().waitFor();
  const stored = await restarted.evaluate(async () => {
    const { store, keystore, vault } = window.zyravik;
    return {
      unlocked: (await vault.status()).unlocked,
      connections: (await store.getConnections()).map(({ name, password }) => `${name} ${password?.slice(0, 12)}`),
      folders: (await store.getFolders()).map(({ name }) => name),
      commands: (await store.getQuickCommands()).map(({ name }) => name),
      groups: (await store.getQuickCommandGroups()).map(({ name }) => name),
      schemes: (await store.getColorSchemes()).length,
      history: (await store.getCommandHistory()).map(({ cmd }) => cmd),
      keys: (await keystore.list()).map(({ name }) => name),
      proxyPassword: (await store.getSettings()).proxy.password?.slice(0, 12),
    };
  });
  assert.deepEqual(stored, {
    unlocked: true,
    connections: ["server portable:v1:"],
    folders: ["folder"],
    commands: ["list"],
    groups: ["group"],
    schemes: 3,
    history: ["uptime"],
    keys: ["key"],
    proxyPassword: "portable:v1:",
  });
});

test("a factory reset starts the application anew, and the old files lie in the trash", async (t) => {
  const application = await startApplication(t);
  const page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
  await page.evaluate(
    (connection) => window.zyravik.store.saveConnection({ ...connection, id: "c", name: "c" }),
    login,
  );
  page.evaluate(() => window.zyravik.system.factoryReset()).catch(() => {}); // the window goes before it answers
  assert.equal(await application.exitCode, 0);

  let hasEnded = false;
  const quitLog = path.join(application.home, "tmp/zyravik-quit.log");
  const starts = () => [...readFileSync(quitLog, "utf8").matchAll(/START pid=(\d+)/g)].map(([, pid]) => Number(pid));
  await waitUntil(() => starts().length === 2);
  const [, restarted] = starts();
  assert.ok(restarted);
  const end = () => process.kill(restarted, "SIGTERM");
  t.after(() => hasEnded || end());
  const inData = (name: string) => path.join(application.home, "data", name);
  await waitUntil(() => !existsSync(inData("factory-reset.pending")));
  // The trash notes where each file came from, so the user can put it back.
  const notes = path.join(application.home, ".local/share/Trash/info");
  const origins = readdirSync(notes).map((note) => readFileSync(path.join(notes, note), "utf8"));
  for (const name of ["connections.json", "credential-vault.json"]) {
    assert.ok(origins.some((origin) => origin.includes(`Path=${inData(name)}`)));
  }

  // Its page is up once it has asked for a new vault.
  await waitUntil(() => existsSync(inData("credential-vault.json")));
  end();
  await waitUntil(() => readFileSync(quitLog, "utf8").split("exit code=0").length === 3);
  hasEnded = true;

  const { display, home } = application;
  const fresh = await (await startApplication(t, { display, home })).mainPage();
  await fresh.getByText("新建连接").first().waitFor();
  const left = () => Promise.all([localStorage.getItem("preference"), window.zyravik.store.getConnections()]);
  assert.deepEqual(await fresh.evaluate(left), [null, []]);
});
