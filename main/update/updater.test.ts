import assert from "node:assert/strict";
import { createHash, randomUUID } from "node:crypto";
import {
  appendFileSync,
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import type { ServerResponse } from "node:http";
import path from "node:path";
import test, { after, beforeEach } from "node:test";
import tls from "node:tls";
import type { UpdateProgressEvent } from "../../bridge/records/services.ts";
import { installation } from "../../desktop/installation.ts";
import { signManifest, writeKeyPair } from "../../scripts/release/signing.ts";
import { createHome } from "../../tests/support/browser.ts";
import { startUpdateService } from "../../tests/support/update-service.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { confirmStoreDir } from "../utils/data-directory.ts";
import { submitFeedback } from "./feedback.ts";
import { reportInstallEvent } from "./install-event.ts";
import type { UpdateManifest } from "./manifest.ts";
import { getUpdateDir } from "./update-folder.ts";
import { Updater } from "./updater.ts";

const home = createHome({ after });
const { url: serviceUrl, certificatePath, routes, posts } = await startUpdateService({ after });
const installDir = path.join(home, "Program Files");
const dataDir = path.join(installDir, "data");
const security = path.join(home, "security");
const privateKey = readFileSync(writeKeyPair(security).privateKeyPath, "utf8");
const buildId = randomUUID();
const website = "https://site.invalid/";
writeFileSync(path.join(security, "service.json"), JSON.stringify({ serviceUrl, website }));
writeFileSync(path.join(security, "update-build.json"), JSON.stringify({ version: "1.2.9", buildId }));
tls.setDefaultCACertificates([readFileSync(certificatePath)]);
confirmStoreDir({ dir: dataDir, source: "portable" });
process.env.TMPDIR = home;

const PACKAGE = "the whole package";
const url = `${serviceUrl}/package`;
const sha256 = createHash("sha256").update(PACKAGE).digest("hex");
const signed = (changes: UpdateManifest = {}) =>
  signManifest({ version: "1.2.10", url, sha256, changelog: "Faster\nCalmer", ...changes }, privateKey);
const answer =
  (body: unknown, status = 200) =>
  (response: ServerResponse) =>
    response.writeHead(status).end(typeof body === "string" ? body : JSON.stringify(body));
const redirect = (location: string) => (response: ServerResponse) => response.writeHead(302, { location }).end();

beforeEach(() => {
  const executablePath = path.join(installDir, "zyravik");
  Object.assign(installation, { isInstalled: true, version: "1.2.9", resourcesDirectory: home, executablePath });
  Object.assign(routes, { "/api/latest": answer(signed()), "/package": answer(PACKAGE) });
  rmSync(dataDir, { recursive: true, force: true });
  posts.length = 0;
});

async function checkedUpdater() {
  const updater = new Updater();
  const events: UpdateProgressEvent[] = [];
  updater.onProgress((event) => events.push(event));
  await updater.check();
  return { updater, events };
}

const approved = { hasUpdate: true, url, sha256, error: undefined };
const refused = (errorKind: string, error: string) => ({ hasUpdate: false, sha256: undefined, errorKind, error });
const forged = refused("signature", "更新信息签名验证失败");
for (const [what, route, expected] of [
  ["a newer version", answer(signed()), approved],
  ["an address in another form", answer({ ...signed(), url: `${serviceUrl}/a/../package` }), approved],
  ["another build of this version", answer(signed({ version: "1.2.9", buildId: randomUUID() })), approved],
  ["this very build", answer(signed({ version: "1.2.9.1", buildId: buildId.toUpperCase() })), { hasUpdate: false }],
  ["an older version", answer(signed({ version: "1.1.99" })), { hasUpdate: false, url: "", error: undefined }],
  [
    "a minimum above this version",
    answer(signed({ minVersion: "1.2.10" })),
    { manualInstallUrl: website, sha256: undefined },
  ],
  ["a minimum of two numbers", answer(signed({ minVersion: "9.9" })), approved],
  ["one changed character in the notes", answer({ ...signed(), changelog: "Faster\nCalmeR" }), forged],
  ["another digest", answer({ ...signed(), sha256: "0".repeat(64) }), forged],
  ["no signature", answer({ ...signed(), signature: "" }), refused("signature", "更新信息缺少有效的 Ed25519 签名")],
  ["an unsigned build id", answer({ ...signed(), buildId }), refused("signature", "更新构建标识签名验证失败")],
  ["a plain HTTP package", answer(signed({ url: "http://a.invalid/" })), refused("unknown", "更新地址必须使用 HTTPS")],
  ["a short digest", answer(signed({ sha256: "ab" })), refused("manifest", "更新信息缺少有效的下载地址或 SHA256")],
  ["no object", answer("null"), refused("manifest", "服务器返回的版本号为空")],
  ["no JSON", answer("<html>"), refused("unknown", "JSON 解析失败")],
  ["too much", answer(" ".repeat(1024 * 1024 + 1)), refused("unknown", "更新信息响应过大")],
  ["a redirect", redirect("/package"), refused("network", "HTTP 302")],
  ["a closed connection", (response: ServerResponse) => response.destroy(), refused("network", "socket hang up")],
] as const) {
  test(`a check that is answered with ${what}`, async () => {
    routes["/api/latest"] = route;
    const result = await new Updater().check();
    assert.deepEqual(Object.fromEntries(Object.keys(expected).map((key) => [key, Reflect.get(result, key)])), expected);
  });
}

test("progress follows the bytes, and a verified package is kept until a check gives another answer", async () => {
  const { updater, events } = await checkedUpdater();
  let requests = 0;
  routes["/package"] = async (response) => {
    requests++;
    response.writeHead(200, { "Content-Length": PACKAGE.length }).write(PACKAGE.slice(0, 4));
    await waitUntil(() => events.at(-1)?.percent === (4 / PACKAGE.length) * 100);
    response.end(PACKAGE.slice(4));
  };
  const [file, same] = await Promise.all([updater.download(url, sha256), updater.download(url, sha256.toUpperCase())]);
  assert.deepEqual([same, readFileSync(file, "utf8")], [file, PACKAGE]);
  assert.partialDeepStrictEqual(events.at(-1), { stage: "downloaded", packagePath: file, info: { version: "1.2.10" } });

  for (const route of [answer(signed()), answer("", 500)]) {
    routes["/api/latest"] = route;
    await updater.check();
    assert.deepEqual([await updater.download(url, sha256), requests], [file, 1]);
  }
  routes["/api/latest"] = answer(signed({ version: "1.0.0" }));
  await updater.check();
  await assert.rejects(updater.download(url, sha256), { message: "更新包未通过本次更新检查" });
});

for (const [route, message] of [
  [answer("another package"), "SHA256 校验失败"],
  [answer("", 404), "HTTP 404"],
  [redirect("/package"), "更新下载重定向过多"],
  [redirect("http://127.0.0.1/package"), "更新地址必须使用 HTTPS"],
  [(response: ServerResponse) => response.write("half", () => response.destroy()), "aborted"],
] as const) {
  test(`a download that ends in "${message}" leaves no file, and every window hears of it`, async () => {
    const { updater, events } = await checkedUpdater();
    routes["/package"] = route;
    await assert.rejects(updater.download(url, sha256), { message });
    assert.deepEqual([readdirSync(getUpdateDir()), events.at(-1)], [[], { percent: 0, stage: "error", message }]);
  });
}

test("a download follows five redirects; a check then removes only stale artefacts", async () => {
  const { updater } = await checkedUpdater();
  for (const step of ["", 1, 2, 3, 4]) routes[`/package${step}`] = redirect(`package${Number(step) + 1}`);
  routes["/package5"] = answer(PACKAGE);
  const kept = [path.basename(await updater.download(url, sha256)), "notes.zip", "zyravik-update-x.zip"];
  const eightDaysAgo = new Date(Date.now() - 8 * 24 * 3_600_000);
  for (const name of [...kept, "zyravik-new-1", "zyravik-update-a.JSON"]) {
    appendFileSync(path.join(getUpdateDir(), name), "");
    utimesSync(path.join(getUpdateDir(), name), eightDaysAgo, eightDaysAgo);
  }
  writeFileSync(path.join(getUpdateDir(), "zyravik-update-b.zip"), "");
  await updater.check();
  await waitUntil(() => readdirSync(getUpdateDir()).length <= 4);
  assert.deepEqual(readdirSync(getUpdateDir()).sort(), [...kept, "zyravik-update-b.zip"].sort());
});

test("nothing is installed unverified or unasked, and an installer that cannot start blocks no later start", async () => {
  const { updater, events } = await checkedUpdater();
  const file = await updater.download(url, sha256);
  const install = (packagePath = file, isAllowed = true) => updater.install(packagePath, async () => isAllowed);
  await assert.rejects(install(`${getUpdateDir()}/../a.zip`), { message: "升级包路径不合法" });
  await assert.rejects(install(path.join(getUpdateDir(), "a.ZIP")), { message: "升级包未通过完整性校验" });
  await assert.rejects(install(), { message: "独立更新辅助程序缺失" });

  mkdirSync(path.join(installDir, "app/dist/core"), { recursive: true });
  for (const name of ["zyravik", "app/node", "app/dist/core/installer.js", "data/update-progress.json"]) {
    writeFileSync(path.join(installDir, name), "", { mode: 0o644 });
  }
  // Its copy can be tried out, and then starts no more.
  writeFileSync(path.join(installDir, "app/node"), '#!/bin/sh\nchmod -x "$0"\n');
  chmodSync(path.join(installDir, "app/node"), 0o755);
  await assert.rejects(install(file, false), { kind: "cancelled" });
  await assert.rejects(install(), { code: "EACCES" });
  assert.deepEqual(readdirSync(dataDir), [".updates"]);
  assert.ok(events.every(({ stage }) => stage !== "done"));

  appendFileSync(file, "!");
  await assert.rejects(install(), { message: "升级包在下载后已被修改，拒绝安装" });
  await assert.rejects(install(), { message: "升级包未通过完整性校验" });
  assert.notEqual(await updater.download(url, sha256), file);
});

test("a setup installation reports once for each version, a portable one always, a source tree never", async () => {
  Object.assign(installation, { isInstalled: false });
  await reportInstallEvent();
  assert.equal(existsSync(dataDir), false);
  for (const change of [{ isInstalled: true }, {}, { version: "1.3.0" }, {}, { executablePath: "/opt/zyravik" }, {}]) {
    Object.assign(installation, change);
    await reportInstallEvent();
  }
  const portable = '{"event_type":"portable","channel":"portable","version":"1.3.0"}';
  const bodies = [
    '{"event_type":"install","channel":"setup","version":"1.2.9"}',
    '{"event_type":"upgrade","channel":"setup","version":"1.3.0","old_version":"1.2.9"}',
    portable,
    portable,
  ];
  assert.deepEqual(
    posts,
    bodies.map((body) => ["/api/install-event", body]),
  );
});

test("feedback returns what the service answers, and never fails", async () => {
  for (const [route, result] of [
    [answer({ ok: true, id: 7 }), { ok: true, id: 7 }],
    [answer({ ok: true }), { ok: true }],
    [answer({ ok: false, error: "too rude" }), { ok: false, error: "too rude" }],
    [answer({ ok: true }, 500), { ok: false, error: "HTTP 500" }],
    [answer("<html>"), { ok: false, error: "HTTP 200" }],
    [(response: ServerResponse) => response.destroy(), { ok: false, error: "socket hang up" }],
  ] as const) {
    routes["/api/feedback"] = route;
    assert.deepEqual(await submitFeedback({ category: "bug", content: "它很慢啊啊" }), result);
  }
  const system = `1.2.9 · ${process.platform} ${process.arch}`;
  assert.equal(
    posts[0]?.[1],
    `{"category":"bug","content":"它很慢啊啊","system_info":"${system}","contact":"","company":""}`,
  );
});
