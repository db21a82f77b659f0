import assert from "node:assert/strict";
import { test } from "node:test";
import { assertNoUndecodedBytes, decodeRemoteDocument, detectLineEnding, encodeRemoteDocument } from "./encodings.ts";

const hex = (text: string) => Buffer.from(text.replaceAll(" ", ""), "hex");

test("a file's encoding is recognised, and its text is saved as the bytes it came from", async () => {
  for (const [bytes, hint, expected] of [
    ["", undefined, ["", "UTF-8", "none"]],
    ["e4b8ad", "gbk", ["中", "UTF-8", "none"]],
    ["efbbbf efbbbf 61", "gbk", ["\uFEFFa", "UTF-8", "utf8"]],
    ["fffe 2d4e 0d00 0a00", undefined, ["中\r\n", "UTF-16LE", "utf16le"]],
    ["feff d83dde00", undefined, ["😀", "UTF-16BE", "utf16be"]],
    ["d6d0", "utf8", ["中", "GBK", "none"]],
    ["d6d0", "unknown", ["中", "GBK", "none"]],
    ["9439fc36", "GB18030", ["😀", "GB18030", "none"]],
    ["a4a4", "Big5", ["中", "Big5", "none"]],
    ["9286", "Shift_JIS", ["中", "Shift_JIS", "none"]],
    ["80e9", "ISO 8859_1", ["\u0080é", "Latin-1", "none"]],
  ] as const) {
    const { content, encoding, bom, lineEnding } = await decodeRemoteDocument(hex(bytes), hint);
    assert.deepEqual([content, encoding, bom], expected);
    assert.deepEqual(await encodeRemoteDocument(content, encoding, bom, lineEnding), hex(bytes));
  }
  assert.deepEqual(await encodeRemoteDocument("中\r\r\n\n", "GBK", "utf8", "CRLF"), hex("d6d0 0d0a 0d0a 0d0a"));
  assert.deepEqual(await encodeRemoteDocument("a\r\nb\n\r", "UTF-8", "none"), Buffer.from("a\r\nb\n\r"));
});

test("the commonest line ending is the file's", () => {
  const texts = ["", "\r\n\r\n\n\n", "\r\n\n\n", "\n\n\n\r\r\r", "\n\n\r\r\r"];
  assert.deepEqual(texts.map(detectLineEnding), ["LF", "CRLF", "LF", "LF", "CR"]);
});

test("a text that would not survive the save is refused, with its line", async () => {
  await assert.rejects(encodeRemoteDocument("a\r\nb😀", "GBK", "none", "CR"), /第 2 行的字符“😀”无法用 GBK/);
  await assert.rejects(encodeRemoteDocument("中", "Latin-1", "none", "LF"), /无法用 Latin-1/);
  for (const damaged of ["61 ff", "efbbbf 61 ff", "fffe 6100 62"].map(hex)) {
    const { content } = await decodeRemoteDocument(damaged);
    for (const savedAs of ["UTF-8", "UTF-16LE", "GB18030"] as const) {
      await assert.rejects(assertNoUndecodedBytes(content, damaged, { savedAs }), /无法解码的字节/);
      await assertNoUndecodedBytes(content.replace("\uFFFD", "mended"), damaged, { savedAs });
    }
  }
});

test("a file that holds the replacement character itself can be saved again, unless it was read wrongly", async () => {
  const text = "a \uFFFD and 😀";
  for (const savedAs of ["UTF-8", "UTF-16LE", "UTF-16BE", "GB18030"] as const) {
    await assertNoUndecodedBytes(`${text}, edited`, await encodeRemoteDocument(text, savedAs, "none", "LF"), {
      savedAs,
    });
  }
  const bytes = await encodeRemoteDocument(text, "GB18030", "none", "LF");
  const readAsGbk = (await decodeRemoteDocument(bytes)).content;
  await assert.rejects(assertNoUndecodedBytes(readAsGbk, bytes, { savedAs: "GB18030" }), /无法解码的字节/);
});
