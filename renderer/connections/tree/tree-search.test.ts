import assert from "node:assert/strict";
import { test } from "node:test";
import { connection } from "../../../tests/support/records.ts";
import { searchTree } from "./tree-search.ts";

const folder = (id: string, name: string, parentId: string | null = null) => ({ id, name, parentId, expanded: false });
const library = {
  folders: [folder("p", "Prod"), folder("d", "db", "p"), folder("l", "Lab")],
  connections: [
    connection({ id: "web-1", name: "Web-1" }),
    connection({ id: "main", name: "main", host: "10.0.0.7", port: 2222, username: "postgres", folderId: "d" }),
    connection({ id: "pi", name: "pi", host: "10.0.0.8", folderId: "l" }),
  ],
};

for (const [query, connections, folders, count] of [
  ["WEB 22", "web-1", "", 1],
  ["7:2222", "main", "p d", 1],
  ["prod/db", "main", "p d", 1],
  ["prod", "main", "p d", 2],
  ["post 10.0.0.8", "", "", 0],
  ["  ", "web-1 main pi", "p d l", 6],
] as const) {
  test(`"${query}" finds ${connections || "nothing"}`, () => {
    const found = searchTree(library, query);
    assert.equal([...found.connectionIds].join(" "), connections);
    assert.equal([...found.folderIds].join(" "), folders);
    assert.equal(found.count, count);
  });
}
