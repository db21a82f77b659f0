/*
 * Checks that a save which was answered survives a SIGKILL of the process that made it. A child
 * program saves into a temporary directory and prints a line for each answer, a record and its
 * number; the parent collects these, kills the child and compares them with the JSON files left
 * behind. Three rounds share one directory, so the later ones start from what a kill has left.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { test } from "node:test";

const PROGRAM = path.resolve(import.meta.dirname, "../../tests/support/random-saves.ts");

/** Lets two windows save at random and kills the core after so many answers. */
async function saveUntilKilled(directory: string, answers: number): Promise<Map<string, number>> {
  const core = spawn(process.execPath, [PROGRAM, directory], { stdio: ["ignore", "pipe", "inherit"] });
  // Listens before the output is read: an exit during the loop would otherwise be missed, and the
  // wait below would not end.
  const ended = new Promise((resolve) => core.once("exit", (_code, signal) => resolve(signal)));
  const answered = new Map<string, number>();
  let count = 0;
  for await (const line of createInterface(core.stdout)) {
    const [record = "", value] = line.split(" ");
    answered.set(record, Number(value));
    // Lines already in the pipe are still read after the kill and count as answered; `===` sends
    // the signal once.
    if (++count === answers) core.kill("SIGKILL");
  }
  assert.equal(await ended, "SIGKILL");
  return answered;
}

test("a core killed in the middle of 200 saves from two windows loses nothing that was answered", async (t) => {
  const directory = mkdtempSync(path.join(tmpdir(), "zyravik-killed-"));
  t.after(() => rmSync(directory, { recursive: true }));
  const read = (name: string) => JSON.parse(readFileSync(path.join(directory, name), "utf8"));
  const write = (name: string, value: object) => writeFileSync(path.join(directory, name), JSON.stringify(value));

  const byId = (records: { id: string }[]) => Object.fromEntries(records.map((record) => [record.id, record]));
  const login = { name: "n", type: "ssh", host: "h", port: 22, username: "", authMethod: "password" };
  write("connections.json", { connections: byId(["c1", "c2", "c3"].map((id) => ({ ...login, id }))) });
  const command = { name: "n", command: "ls", parameters: [], createdAt: 0 };
  const commandIds = ["page1-a", "page1-b", "page2-a", "page2-b"];
  write("quickcmds.json", { commands: byId(commandIds.map((id) => ({ ...command, id }))) });

  const answered = new Map<string, number>();
  for (const answers of [200, 1 + Math.floor(Math.random() * 30), 1 + Math.floor(Math.random() * 60)]) {
    for (const [record, value] of await saveUntilKilled(directory, answers)) answered.set(record, value);

    const { connections } = read("connections.json");
    const { commands } = read("quickcmds.json");
    const { terminal } = read("settings.json");
    for (const [name, value] of answered) {
      // A name without a slash, such as a command's id, leaves `page` empty, and the lookup falls
      // through to `createdAt`.
      const [record = "", page = ""] = name.split("/");
      const stored =
        record === "settings" ? terminal[page] : (connections[record]?.[page] ?? commands[record]?.createdAt);
      // The stored number may be higher, as a save can reach the disk before its answer is read. A
      // lost record gives undefined, which fails the comparison too.
      assert.ok(stored >= value, `${name} was answered with ${value}, and ${stored} is stored`);
    }
    assert.deepEqual(
      readdirSync(directory).filter((name) => name.includes("damaged")),
      [],
    );
  }
});
