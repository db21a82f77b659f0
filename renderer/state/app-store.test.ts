import assert from "node:assert/strict";
import test, { beforeEach, mock } from "node:test";
import { core } from "../../tests/support/page-globals.ts";
import { useAppStore } from "./app-store.ts";
import { saveBeforeLeaving } from "./before-leaving.ts";

const app = useAppStore.getState;
const messages = () => app().notifications.map(({ message }) => message);
const commands = () => app().commandHistory.map(({ cmd }) => cmd);

mock.timers.enable({ apis: ["setTimeout", "Date"] });

beforeEach(() => {
  mock.timers.tick(60_000);
  useAppStore.setState({ notifications: [], waitingNotifications: [], commandHistory: [] });
  core.calls = [];
});

test("six notices stand there at once, each as long as its kind needs, and none goes unread", () => {
  app().addNotification({ type: "info", message: "running", isLasting: true });
  for (let count = 1; count <= 7; count++) app().addNotification({ type: "info", message: ` notice\n ${count} ` });
  app().addNotification({ type: "error", message: "x".repeat(501) });
  const shown = ["running", ...[1, 2, 3, 4, 5, 6].map((count) => `notice ${count}`)];
  assert.deepEqual(messages(), shown);
  mock.timers.tick(2999);
  assert.deepEqual(messages(), shown);
  mock.timers.tick(1);
  assert.deepEqual(messages(), ["running", "notice 7", `${"x".repeat(497)}...`]);
  mock.timers.tick(3000);
  assert.deepEqual(messages(), ["running", `${"x".repeat(497)}...`]);
  mock.timers.tick(5000);
  assert.deepEqual(messages(), ["running"]);
});

test("a notice that is still shown does not come twice", () => {
  const notice = { type: "success", message: "saved", dedupeKey: "save" } as const;
  app().addNotification(notice);
  app().addNotification(notice);
  assert.deepEqual(messages(), ["saved"]);
  mock.timers.tick(2000);
  app().addNotification(notice);
  assert.deepEqual(messages(), ["saved"]);
});

test("a command repeated in its session moves to the end; secrets and very long commands are not kept", () => {
  for (const [command, session] of [
    ["ls", "a"],
    ["pwd", "a"],
    [" ls ", "a"],
    ["ls", "b"],
    ["mysql -u root -psecret", "a"],
    ["x".repeat(4097), "a"],
    ["  ", "a"],
  ] as const) {
    app().addCommandHistory(command, session, "server");
  }
  assert.deepEqual(commands(), ["pwd", "ls", "ls"]);
  assert.deepEqual(core.callsOf("store:append-command-history"), []);
  mock.timers.tick(300);
  const [[sent]] = core.callsOf("store:append-command-history") as [[{ cmd: string }[]]];
  assert.deepEqual(
    sent.map(({ cmd }) => cmd),
    ["ls", "pwd", "ls", "ls"],
  );
});

test("a removed command does not come back with what was waiting to be sent", async () => {
  app().addCommandHistory("ls", "a", "server");
  app().addCommandHistory("rm notes", "a", "server");
  app().removeCommandHistory("rm notes");
  await saveBeforeLeaving();
  const [[sent]] = core.callsOf("store:append-command-history") as [[{ cmd: string }[]]];
  assert.deepEqual(
    sent.map(({ cmd }) => cmd),
    ["ls"],
  );
  app().addCommandHistory("pwd", "a", "server");
  app().clearCommandHistory();
  mock.timers.tick(300);
  assert.equal(core.callsOf("store:append-command-history").length, 1);
  assert.deepEqual(commands(), []);
});

test("the terminal's zoom stays between 0.3 and 3", () => {
  for (let step = 0; step < 21; step++) app().zoomIn();
  assert.equal(app().zoomLevel, 3);
  app().zoomReset();
  for (let step = 0; step < 9; step++) app().zoomOut();
  assert.equal(app().zoomLevel, 0.3);
});
