import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import { core } from "../../tests/support/page-globals.ts";
import { connection } from "../../tests/support/records.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import type { Confirm } from "../kit/question/confirm.ts";
import { openSession } from "../sessions/connect.ts";
import { followSessions } from "../sessions/session-events.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { onLinkLost, onLinkUp, onSessionReleased } from "../state/session-lifecycle.ts";
import { askPassword, useSessionQuestions } from "../state/session-questions.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { registerSshDataHandler } from "../terminal/output.ts";
import { captureTerminalForTransfer, primeTerminalSnapshot } from "../terminal/terminal-cache.ts";
import { setTerminalCwd } from "../terminal/working-directory.ts";
import { requestCloseTab } from "./close-tabs.ts";

const agree = (async () => true) as Confirm;
const statusOf = (sessionId: string) => useConnectionStore.getState().sessions.get(sessionId)?.status;

/** A connected session of which every service of the page keeps something. */
async function usedSession() {
  const sessionId = await openSession(connection());
  const tabId = useConnectionStore.getState().activeTabId ?? "";
  core.connected(sessionId);
  await waitUntil(() => statusOf(sessionId) === "connected");
  core.emit("ssh:data", sessionId, "output");
  primeTerminalSnapshot(sessionId, { text: "snapshot" });
  setTerminalCwd(sessionId, "/srv");
  askPassword({ sessionId, connection: connection(), error: "refused", refusal: "authentication" });
  return { sessionId, tabId };
}

async function keptOf(t: TestContext, sessionId: string) {
  const output: string[] = [];
  t.after(registerSshDataHandler(sessionId, async (text) => void output.push(text)));
  // Switched on again, following brings back the directory of every terminal that is still tracked.
  useSftpStore.getState().toggleSync();
  useSftpStore.getState().toggleSync();
  return {
    output,
    snapshot: (await captureTerminalForTransfer(sessionId)).text,
    path: useSftpStore.getState().currentPaths.get(sessionId),
    hasQuestion: useSessionQuestions.getState().questions.some(({ info }) => info.sessionId === sessionId),
  };
}

test("nothing is left of a session after its tab is closed, and its neighbour keeps everything", async (t) => {
  t.after(followSessions());
  const [closed, neighbour] = [await usedSession(), await usedSession()];
  const released = t.mock.fn();
  t.after(onSessionReleased(released));
  core.handlers["ssh:disconnect"] = (sessionId: string) => core.emit("ssh:data", sessionId, "logout");

  await requestCloseTab(closed.tabId, agree);
  await waitUntil(() => released.mock.callCount() === 2);
  assert.deepEqual(await keptOf(t, closed.sessionId), {
    output: [],
    snapshot: "",
    path: undefined,
    hasQuestion: false,
  });
  assert.deepEqual(await keptOf(t, neighbour.sessionId), {
    output: ["output"],
    snapshot: "snapshot",
    path: "/srv",
    hasQuestion: true,
  });
});

test("services hear of a link that is lost and comes back, and the terminal's text outlives it", async (t) => {
  t.after(followSessions());
  const { sessionId } = await usedSession();
  const heard: unknown[] = [];
  t.after(onLinkLost((id, status) => heard.push(["lost", id, status])));
  t.after(onLinkUp((id) => heard.push(["up", id, statusOf(id)])));

  core.emit("ssh:closed", sessionId, { reason: "unknown_remote_close" });
  await waitUntil(() => heard.length === 1);
  assert.equal(useSftpStore.getState().currentPaths.get(sessionId), "/srv");
  core.connected(sessionId);
  await waitUntil(() => heard.length === 2);
  assert.deepEqual(heard, [
    ["lost", sessionId, "disconnected"],
    ["up", sessionId, "connected"],
  ]);
  assert.equal((await captureTerminalForTransfer(sessionId)).text, "snapshotoutput");
});
