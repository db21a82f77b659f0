import assert from "node:assert/strict";
import { test } from "node:test";
import { codedNames, decodeNames, encodeNames, readableNames } from "./remote-names.ts";

for (const [what, bytes, readable, coded] of [
  ["UTF-8", Buffer.from("\ufeff报告 😀 \ufffd é.txt"), "\ufeff报告 😀 \ufffd é.txt", "\ufeff报告 😀 \ufffd é.txt"],
  ["Latin-1", Buffer.from("Fa\xe7ade d'\xe9t\xe9", "latin1"), "Façade d'été", "Fa%E7ade d'%E9t%E9"],
  ["GBK", Buffer.from("b1a8b8e6312e747874", "hex"), "报告1.txt", "%B1%A8%B8%E61.txt"],
  ["GBK that is partly UTF-8", Buffer.from("b1a8b8e6cda8d6aa", "hex"), "报告通知", "%B1%A8%B8%E6\u0368\u05aa"],
  ["UTF-8 beside Latin-1", Buffer.from("e697a5e9", "hex"), "日é", "日%E9"],
  ["characters that stand for bytes", Buffer.from("\u{10fe80}"), "魪簚", "%F4%8F%BA%80"],
] as const) {
  test(`a name in ${what} leads back to its bytes, and is readable`, () => {
    const name = decodeNames(bytes);
    assert.deepEqual(Buffer.from(encodeNames(name)), bytes);
    assert.deepEqual([readableNames(name), codedNames(name)], [readable, coded]);
  });
}

test("no two names become the same text", () => {
  const lead = [0x41, 0x80, 0xbf, 0xc0, 0xc3, 0xe0, 0xed, 0xef, 0xf0, 0xf4, 0xff];
  const names = lead.flatMap((one) =>
    lead.flatMap((two) => lead.flatMap((three) => lead.map((four) => Buffer.of(one, two, three, four)))),
  );
  for (const bytes of names) assert.deepEqual(Buffer.from(encodeNames(decodeNames(bytes))), bytes);
});
