/*
 * Requests pictures by address from a temporary directory and checks the status of each answer,
 * covering chosen files, a permitted folder, and links that lead out of it.
 */
import assert from "node:assert/strict";
import fs from "node:fs";
import os from "node:os";
import path from "node:path";
import { test } from "node:test";
import { answerPictureRequest } from "./local-pictures.ts";

/**
 * Encodes each part by itself, so the slashes stay while `#` and spaces do not break the address.
 */
const addressOf = (file: string) => `zyravik-local:///${file.split("/").map(encodeURIComponent).join("/")}`;

test("pages see the pictures they may see, and nothing else", async (t) => {
  const directory = fs.mkdtempSync(path.join(os.tmpdir(), "zyravik-pictures-"));
  t.after(() => fs.rmSync(directory, { recursive: true }));
  const at = (name: string) => path.join(directory, name);
  fs.mkdirSync(at("resources"));
  for (const name of ["resources/inside.PNG", "resources/drawing.svg", "我的 图片#1.jpg", "private.jpg"]) {
    fs.writeFileSync(at(name), name);
  }
  // The same target is refused through a link in a folder, but served through a chosen link, whose
  // own path is what counts.
  fs.symlinkSync(at("private.jpg"), at("resources/way-out.jpg"));
  fs.symlinkSync(at("private.jpg"), at("chosen-link.jpg"));
  const roots = {
    chosenFiles: [undefined, null, "", at("我的 图片#1.jpg"), at("chosen-link.jpg"), at("gone.jpg")],
    folders: [at("resources")],
  };
  // `gone.jpg` is chosen, so it passes the check and fails only on reading: 404 instead of 403.
  for (const [name, status] of [
    ["resources/inside.PNG", 200],
    ["resources/drawing.svg", 403],
    ["resources/way-out.jpg", 403],
    ["resources/../private.jpg", 403],
    ["resources", 403],
    ["private.jpg", 403],
    ["我的 图片#1.jpg", 200],
    ["chosen-link.jpg", 200],
    ["gone.jpg", 404],
    ["resources/x.constructor", 403],
  ] as const) {
    const response = await answerPictureRequest(addressOf(`${directory}/${name}`), roots);
    assert.equal(response.status, status, name);
    if (name === "我的 图片#1.jpg") {
      assert.equal(response.headers?.["Content-Type"], "image/jpeg");
      assert.equal(String(response.body), name);
    }
  }
  // The last escape is cut short, so decoding throws, which also gives 404.
  assert.equal((await answerPictureRequest("zyravik-local:///%E0%A4%A.jpg", roots)).status, 404);
});
