import assert from "node:assert/strict";
import test, { beforeEach, mock } from "node:test";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { core } from "../../tests/support/page-globals.ts";
import { connection } from "../../tests/support/records.ts";
import { useConnectionStore } from "./connection-store.ts";
import type { SessionEntry } from "./sessions.ts";

const store = useConnectionStore.getState;
const session = (id: string): SessionEntry => ({
  id,
  connectionId: "c",
  connectionName: "web",
  host: "192.0.2.1",
  status: "connecting",
  cols: 120,
  rows: 40,
});

mock.timers.enable({ apis: ["setTimeout", "Date"] });

beforeEach(() => useConnectionStore.setState({ sessions: new Map(), tabs: [], activeTabId: null }));

test("news that arrives before its session is not lost, for half a minute", () => {
  store().updateSession("early", { status: "connected" });
  mock.timers.tick(20_000);
  store().updateSession("early", { connectedAt: 5 });
  store().updateSession("forgotten", { status: "connected" });
  mock.timers.tick(29_999);
  store().addSession(session("early"));
  mock.timers.tick(1);
  store().addSession(session("forgotten"));
  assert.deepEqual(store().sessions.get("early"), { ...session("early"), status: "connected", connectedAt: 5 });
  assert.deepEqual(store().sessions.get("forgotten"), session("forgotten"));
});

test("an update that changes nothing redraws nothing", () => {
  store().addSession(session("a"));
  const { sessions } = store();
  store().updateSession("a", { status: "connecting", error: undefined });
  assert.equal(store().sessions, sessions);
});

test("a window always has a tab in front", () => {
  const first = store().ensureEmptyTab();
  assert.equal(store().ensureEmptyTab(), first);
  const tab = { kind: "session", title: "web", sessionId: "a", icon: "ssh" } as const;
  assert.ok(store().replaceEmptyTab(first, tab));
  assert.ok(!store().replaceEmptyTab(first, tab), "a session tab is not replaced");
  store().addEmptyTab();
  const last = store().addEmptyTab();
  store().setActiveTab(first);
  store().removeTab(first);
  assert.equal(store().activeTabId, last);
});

test("connections read again keep what the user changed meanwhile", async () => {
  core.connections = [connection({ id: "a", name: "old" })];
  core.handlers["store:save-connection"] = (saved: ConnectionConfig) => {
    core.connections = [saved];
  };
  await store().loadConnections();
  const { connections } = store();
  await store().loadConnections();
  assert.equal(store().connections, connections, "nothing changed, so nothing is drawn again");

  const reading = store().loadConnections();
  const changing = store().changeConnection("a", () => ({ name: "new" }));
  assert.equal(store().connections[0]?.name, "new");
  await reading;
  assert.equal(store().connections[0]?.name, "new");
  assert.ok(await changing);
  assert.equal(core.connections[0]?.name, "new");
});
