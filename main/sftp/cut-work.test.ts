import assert from "node:assert/strict";
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import fs from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { after, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { readTree, type Tree, writeTree } from "../../tests/support/remote-tree.ts";
import { seededRandom } from "../../tests/support/seeded-random.ts";
import { startSshServer } from "../../tests/support/ssh-server.ts";

const CUTS = Number(process.env.TEST_CUTS ?? 3);
const GENERATIONS = ["one", "two"];

// Its start-up files print, and it allows few channels.
const server = await startSshServer({ after }, { config: ["MaxSessions 4"] });
fs.appendFileSync(`${server.home}/.bashrc`, "echo Welcome\n");
const directory = fs.mkdtempSync(path.join(tmpdir(), "zyravik-cut-work-"));
after(() => fs.rmSync(directory, { recursive: true, force: true, maxRetries: 5 }));
const connection = JSON.stringify(server.connection());

const treeOf = (generation: string): Tree =>
  Object.fromEntries(
    Array.from({ length: 300 }, (_, index) => [`${index % 60}/${index % 7}/file ${index}`, generation] as const),
  );

function startCore(root: string, purpose: "work" | "settle") {
  const script = path.resolve("tests/support/server-work.ts");
  const core = spawn(process.execPath, [script, directory, connection, root, purpose], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  after(() => core.kill("SIGKILL"));
  return { core, ended: once(core, "exit") };
}

test("whatever ends work on a server, the next session finds or makes each target whole, and hides nothing", async (t) => {
  const random = seededRandom(t);
  const [one, two] = GENERATIONS.map(treeOf) as [Tree, Tree];
  const files = { one, two, copied: one, moved: one, filled: one, merged: one };
  const root = writeTree(
    server,
    "site",
    Object.assign(
      { saved: "", foreign: "" },
      ...Object.entries(files).map(([name, tree]) =>
        Object.fromEntries(Object.entries(tree).map(([file, text]) => [`${name}/${file}`, text])),
      ),
    ),
  );
  for (const name of GENERATIONS) execFileSync("tar", ["-czf", `${root}/${name}.tgz`, "-C", `${root}/${name}`, "."]);
  // The user may write to it through his group, and could not give a new file to its owner.
  fs.chownSync(`${root}/foreign`, 0, fs.statSync(`${root}/saved`).gid);
  fs.chmodSync(`${root}/foreign`, 0o664);

  for (let cut = 0; cut < CUTS; cut++) {
    const { core, ended } = startCore(root, "work");
    await once(core.stdout, "data");
    await sleep(random(2500));
    const isKilled = random(2) === 1;
    if (isKilled) core.kill("SIGKILL");
    else server.dropLinks();
    await ended;
    const { ended: settled } = startCore(root, "settle");
    assert.deepEqual(await settled, [0, null], `after cut ${cut}`);

    for (const name of ["copied", "moved", "filled", "merged", "unpacked", "moving"]) {
      const isOptional = name === "unpacked" || name === "moving";
      if (isOptional && !fs.existsSync(`${root}/${name}`)) continue;
      const tree = readTree(`${root}/${name}`);
      assert.deepEqual(tree, Object.values(tree)[0] === "one" ? one : two, `${name} after cut ${cut}`);
    }
    for (const name of ["saved", "foreign"]) {
      const text = fs.readFileSync(`${root}/${name}`, "utf8");
      assert.ok(["", ...GENERATIONS.map((it) => it.repeat(1_000_000))].includes(text), `${name} after cut ${cut}`);
    }
    assert.equal(fs.statSync(`${root}/foreign`).uid, 0);
  }
});
