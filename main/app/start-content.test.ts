import assert from "node:assert/strict";
import { after, test } from "node:test";
import { openStoredData } from "../../tests/support/stored-data.ts";

const data = await openStoredData();
after(data.remove);
data.registerHandlers();
const { withStartContent } = await import("./start-content.ts");

const PAGE = "<!doctype html><body><p>page</p></body>";
const bodyOf = async () => String((await withStartContent({ status: 200, body: PAGE })).body);

test("a window's HTML brings the connections along once the vault is open, and no name can leave its place", async () => {
  const { store, vault } = data.openBridgedPage().zyravik;
  const name = "</script><script>$& alert(1)</script><!--";
  const server = { type: "ssh", host: "a.example", port: 22, username: "root", authMethod: "password" } as const;
  await store.saveConnection({ id: "a", name, ...server });
  assert.equal(await bodyOf(), PAGE);

  await vault.setupAuto();
  const [, json = ""] =
    (await bodyOf()).match(
      /<p>page<\/p><script type="application\/json" id="start-content">([^<]*)<\/script><\/body>$/,
    ) ?? [];
  assert.deepEqual(JSON.parse(json), {
    vault: await vault.status(),
    connections: await store.getConnections(),
    folders: [],
  });
});
