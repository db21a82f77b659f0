import assert from "node:assert/strict";
import { globSync, readFileSync } from "node:fs";
import { test } from "node:test";
import { coreFailure, sentenceOf } from "../../bridge/error-kinds.ts";
import { sayCoreFailure, translateCoreFailure } from "./core-failure.ts";
import { CORE_FAILURES } from "./en-US/core-failures.ts";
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
  assert.equal(
    translateCoreFailure("隧道自动启动失败：web（启动隧道失败: EADDRINUSE）、db（启动隧道失败: EACCES）"),
    "Tunnel auto-start failed: web (EADDRINUSE), db (EACCES)",
  );
});

test("a failure keeps its values apart from its words, which are said in the language in force", async (t) => {
  const cause = coreFailure("目标路径已存在: {}", { values: ["/文 {}"] });
  const error = coreFailure("创建远程目录失败: {}", { values: [cause] });
  assert.equal(error.message, "创建远程目录失败: 目标路径已存在: /文 {}");
  const sentence = sentenceOf(error) ?? [""];
  t.after(() => switchLanguage("zh-CN"));
  await switchLanguage("en-US");
  assert.equal(sayCoreFailure(sentence), "Cannot create the remote directory: The target already exists: /文 {}");
  await switchLanguage("zh-CN");
  assert.equal(sayCoreFailure(sentence), error.message);
});

test("every translated sentence is still one of the core's", () => {
  const files = globSync("{main,bridge,desktop}/**/*.ts", { exclude: ["**/*.test.ts"] });
  const source = files.map((file) => readFileSync(file, "utf8")).join("");
  // "不能为空" follows a field's label.
  const wordsOf = (sentence: string) => sentence.split(/\{\}|: |[（）、]|(?=不能为空)/);
  const isStale = (sentence: string) => wordsOf(sentence).some((words) => !source.includes(words));
  assert.deepEqual(Object.keys(CORE_FAILURES).filter(isStale), []);
});
