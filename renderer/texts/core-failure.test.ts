import assert from "node:assert/strict";
import { test } from "node:test";
import { coreFailure, sentenceOf } from "../../bridge/error-kinds.ts";
import { sayCoreFailure, translateCoreFailure } from "./core-failure.ts";
import { switchLanguage } from "./index.ts";

test("the English interface gives the core's reasons in English, with their values", async () => {
  const refusal = "第 2 行的字符“$&”无法用 GBK 编码保存，请删除它或改用其他编码";
  assert.equal(translateCoreFailure(refusal), refusal);
  await switchLanguage("en-US");
  assert.deepEqual([refusal, "创建远程目录失败: 目标路径已存在: /文", "没有译文"].map(translateCoreFailure), [
    'Line 2: "$&" cannot be saved as GBK. Remove it or choose another encoding',
    "Cannot create the remote directory: The target already exists: /文",
    "没有译文",
  ]);
  assert.equal(translateCoreFailure("远程路径不能为空"), "The remote path must not be empty");
  assert.equal(translateCoreFailure("甲、乙（丙）"), "甲、乙（丙）");
});

test("the user reads what this computer refuses in plain words, also where Node.js has no name for it", async (t) => {
  t.after(() => switchLanguage("zh-CN"));
  await switchLanguage("en-US");
  const name = "Unknown system error -122";
  const say = (error: object) => sayCoreFailure(sentenceOf(Object.assign(new Error(name), error)) ?? [""]);
  const failure = { code: name, errno: -122 };
  assert.equal(say(failure), "The local disk quota is used up");
  assert.equal(say({ ...failure, path: "/home/a" }), "The local disk quota is used up: /home/a");
  const port = { code: "EACCES", syscall: "listen", address: "127.0.0.1", port: 80 };
  assert.equal(say(port), "This computer does not allow programs to use the port 80");
});

test("a failure keeps its values apart from its words, which are said in the language in force", async (t) => {
  const cause = coreFailure("目标路径已存在: {}", { values: ["/文 {}"] });
  const error = coreFailure("创建远程目录失败: {}", { values: [cause] });
  assert.equal(error.message, "创建远程目录失败: 目标路径已存在: /文 {}");
  const sentence = sentenceOf(error) ?? [""];
  t.after(() => switchLanguage("zh-CN"));
  await switchLanguage("en-US");
  assert.equal(sayCoreFailure(sentence), "Cannot create the remote directory: The target already exists: /文 {}");
  const [web, db] = Object.entries({ web: "EADDRINUSE", db: "EACCES" }).map((values) =>
    coreFailure("{}（{}）", { values }),
  );
  const forwards = coreFailure("隧道自动启动失败：{}", { values: [coreFailure("{}、{}", { values: [web, db] })] });
  assert.equal(sayCoreFailure(sentenceOf(forwards) ?? [""]), "Tunnel auto-start failed: web (EADDRINUSE), db (EACCES)");
  await switchLanguage("zh-CN");
  assert.equal(sayCoreFailure(sentence), error.message);
});
