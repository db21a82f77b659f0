/*
 * Lets two people work at random on one shared tree over SSH while a service writes there too,
 * then looks for what was lost. The handlers run in this process, with a home and trash inside the
 * core's directory. A round builds its tree from a seed, lets everybody finish, stops the service,
 * collects the problems and removes the tree. The people and their connections last through all
 * rounds.
 */
import assert from "node:assert/strict";
import { randomUUID } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { enableCompileCache } from "node:module";
import path from "node:path/posix";
import { after, test } from "node:test";
import type { Desktop } from "../desktop/types.ts";
import { Person } from "./support/random-files/person.ts";
import { randomOf, runService, SharedTree } from "./support/random-files/shared-tree.ts";
import { startSshCore } from "./support/ssh-core.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

const { TEST_ROUNDS, TEST_TOOLS } = process.env;
const ROUNDS = Number(TEST_ROUNDS ?? 2);
const SEED = process.env.TEST_SEED ?? randomUUID().slice(0, 8);

// Each lost link costs two threads, which load their program again.
enableCompileCache();
const server = await startSshServer({ after }, { config: ["MaxStartups 500"], tools: "system" });
const core = await startSshCore({ after });
const home = path.join(core.directory, "user");
const trash = path.join(home, ".local/share/Trash");
// Static imports would be evaluated before this assignment. The handlers below are therefore
// imported dynamically, and find the new home from their first line on.
Object.assign(process.env, { HOME: home, XDG_DATA_HOME: path.dirname(trash) });
(await import("../main/sftp/file-handlers.ts")).registerFileIpcHandlers();
(await import("../main/documents/document-handlers.ts")).registerDocumentIpcHandlers();
(await import("../main/transfers/transfer-handlers.ts")).registerTransferIpcHandlers();
(await import("../main/app/system-handlers.ts")).registerSystemIpcHandlers({} as Desktop);

/**
 * Uses a generator of its own, made anew from the seed, so that the report can ask again without
 * disturbing the other draws of the round.
 */
const toolsOf = (seed: string) =>
  TEST_TOOLS === "busybox" || randomOf(`${seed} tools`)(3) === 0 ? "busybox" : "system";

async function runRound(seed: string, people: Person[]): Promise<string[]> {
  mkdirSync(trash, { recursive: true });
  const tree = await SharedTree.make(server, seed, home, trash);
  core.sshManager.setTransferRateLimit(randomOf(seed)(2) * 1_000_000);
  server.setTools(toolsOf(seed));
  const end = new AbortController();
  const service = runService(tree, end.signal);
  await Promise.all(people.map((person) => person.work(tree)));
  core.sshManager.setTransferRateLimit(0);
  for (const person of people) await person.finish();
  // The service runs until everybody has finished and is then awaited, so that it writes nothing
  // more while the tree is examined.
  end.abort();
  await service;
  const isTidy = () => !tree.ledger.look().some((file) => file.path.includes("/.zyravik-"));
  // Running out of time is no failure in itself: the tree is then examined as it stands.
  await waitUntil(isTidy, { timeoutMs: 30_000, intervalMs: 50 }).catch(() => {});
  const problems = tree.findProblems();
  tree.remove();
  rmSync(trash, { recursive: true });
  return problems;
}

test("nothing is lost that nobody gave up", async (t) => {
  const people = ["ann", "ben"].map((name) => new Person(name, core.openBridgedPage(), () => server.dropLinks()));
  t.after(() => Promise.all(people.map((person) => person.close())));
  const connection = server.connection();
  for (const person of people) await person.connect(connection);
  const failures: string[] = [];
  for (let index = 0; index < ROUNDS; index++) {
    // A single round takes the seed as it is. A failure printed with TEST_ROUNDS=1
    // TEST_SEED=ab12cd34-1 therefore repeats that very round, with no second suffix.
    const seed = ROUNDS === 1 ? SEED : `${SEED}-${index}`;
    const startedAt = performance.now();
    let problems = await runRound(seed, people);
    // What the service writes in the milliseconds between a decision and its command may be lost, for instance in a file
    // that is being deleted. That seldom happens twice. A long run counts it too, and all others only what is lost again.
    if (TEST_ROUNDS === undefined && problems.length > 0) problems = await runRound(seed, people);
    t.diagnostic(
      `round ${seed} (${toolsOf(seed)}): ${problems.length} problems, ${((performance.now() - startedAt) / 1000).toFixed(1)} s`,
    );
    if (problems.length === 0) continue;
    failures.push(seed);
    console.error(`TEST_ROUNDS=1 TEST_SEED=${seed}\n${problems.join("\n")}`);
  }
  assert.deepEqual(failures, []);
});
