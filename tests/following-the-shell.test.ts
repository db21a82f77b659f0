import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import { openConnectedWindow } from "./support/connected-window.ts";
import { startDelayRelay } from "./support/delay-relay.ts";
import { answerWithDropbear } from "./support/dropbear.ts";
import { moveTabOut, tabOf } from "./support/move-tab.ts";
import { type SshServer, startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

/** What is typed, and where the shell is then. */
type Rows = [typed: string, directory: string][];

/** Gives each directory that the file panel has shown since then, in turn. */
async function watchDirectories(page: Page): Promise<() => Promise<string[]>> {
  const directories = await page.evaluateHandle(() => {
    const shown: string[] = [];
    const note = () => {
      const name = [...document.querySelectorAll(".breadcrumb__name")].at(-1);
      const path = name?.getAttribute("data-tooltip")?.replace(/^[^/]*/, "");
      if (path && path !== shown.at(-1)) shown.push(path);
    };
    new MutationObserver(note).observe(document.body, { subtree: true, childList: true, attributes: true });
    note();
    return shown;
  });
  return () => directories.jsonValue();
}

async function openTerminal(t: TestContext, server: SshServer) {
  const { application, page } = await openConnectedWindow(t, server.connection({ name: "shop" }));
  const shown = await watchDirectories(page);
  const shows = (directory: string) => waitUntil(async () => (await shown()).at(-1) === directory);
  await shows(server.home);
  await page.locator(".xterm:visible").click();
  /** Types each row when the files have followed the one before. They may show no other directory in between. */
  const follow = async (rows: Rows) => {
    const { length } = await shown();
    for (const [typed, directory] of rows) {
      await page.keyboard.type(typed);
      await shows(directory);
    }
    assert.deepEqual(
      (await shown()).slice(length),
      rows.map(([, directory]) => directory),
    );
  };
  return { application, page, follow };
}

const rowsOf = ({ home }: SshServer): Rows => [
  ["cd /usr/share\n", "/usr/share"],
  ["cd -\n", home],
  ["pushd /var/log\n", "/var/log"],
  ["D=/usr/lib; cd $D\n", "/usr/lib"],
  ["bash\ncd /opt\n", "/opt"],
  ["exit\n", "/usr/lib"],
  ["alias g='cd /srv'\ng\n", "/srv"],
  ["cat >/dev/null <<E\ncd /etc\nE\ncd nosuch; cd ..\n", "/"],
  ["sleep 2; cd /mnt\n", "/mnt"],
  ["sleep 2\ncd /usr\n", "/usr"],
  ["(cd /opt; sleep 1); cd lib\n", "/usr/lib"],
  ["ln -s /var/log ~/logs; cd ~/logs\n", `${home}/logs`],
  ["cd; mkdir $'caf\\xe9\\n'; cd $'caf\\xe9\\n'\n", `${home}/café\n`],
];

test("the files follow the shell wherever a line leads it, and into another window", async (t) => {
  const server = await startSshServer(t);
  const { application, page, follow } = await openTerminal(t, server);
  await follow(rowsOf(server));
  await page.keyboard.type("until [ -e ~/moved ]; do sleep 0.1; done; cd /usr/share\n");
  const shown = await watchDirectories(await moveTabOut(application, tabOf(page, "shop")));
  writeFileSync(`${server.home}/moved`, "");
  await waitUntil(async () => (await shown()).at(-1) === "/usr/share");
});

test("the files follow the shell of a router that is 0.3 s away", async (t) => {
  const server = await startSshServer(t);
  await answerWithDropbear(server);
  server.port = (await startDelayRelay(t, { port: server.port, delayMs: 150 })).port;
  const { follow } = await openTerminal(t, server);
  await follow(rowsOf(server));
});

test("in the shell of another user the files follow absolute paths, and then its own again", async (t) => {
  const server = await startSshServer(t);
  const { page, follow } = await openTerminal(t, server);
  const rows = page.locator(".xterm-rows:visible");
  await follow([["cd /usr/share\n", "/usr/share"]]);
  await page.keyboard.type("su\n");
  await rows.getByText("Password:").waitFor();
  await page.keyboard.type(`${server.password}\n`);
  await rows.getByText("root$").waitFor();
  await follow([
    ["cd /var\n", "/var"],
    ["cd log\nexit\n", "/usr/share"],
    ["cd ..\n", "/usr"],
  ]);
});

test("where the server starts no command, the files follow what is typed", async (t) => {
  const onlyShell = `ForceCommand case "$SSH_ORIGINAL_COMMAND" in "") exec bash -l;; *sftp-server) exec $SSH_ORIGINAL_COMMAND;; esac; exit 1`;
  const server = await startSshServer(t, { config: ["Subsystem sftp /usr/lib/openssh/sftp-server", onlyShell] });
  const { follow } = await openTerminal(t, server);
  await follow([
    ["cd /usr/sha\t\n", "/usr/share"],
    ["cd ../lib\n", "/usr/lib"],
    ["cd $HOME\ncd ..\ncd /opt\n", "/opt"],
  ]);
});
