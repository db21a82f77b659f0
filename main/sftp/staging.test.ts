import assert from "node:assert/strict";
import { test } from "node:test";
import { createLocalStagingPath, resolveDiscardableStagingPath } from "./staging.ts";

test("only a staging name beside its destination may be discarded", () => {
  const destination = "/data/report.pdf";
  for (const id of ["", "../../etc", "传".repeat(100), "root:12"]) {
    const staging = createLocalStagingPath(destination, id);
    assert.equal(resolveDiscardableStagingPath(staging, destination), staging);
    for (const other of [staging.replace("/data", "/etc"), staging.replace(".part", ""), destination, undefined]) {
      assert.equal(resolveDiscardableStagingPath(other, destination), null);
    }
  }
});
