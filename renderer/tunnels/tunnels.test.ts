import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import type { TunnelConfig } from "../../bridge/records/connections.ts";
import { core } from "../../tests/support/page-globals.ts";
import { useAppStore } from "../state/app-store.ts";
import { t as text } from "../texts/index.ts";
import { EMPTY_TUNNEL, ruleOf } from "./new-tunnel.ts";
import { createTunnelStore } from "./tunnel-store.ts";

const web: TunnelConfig = {
  id: "web",
  name: "web",
  type: "local",
  localPort: 8080,
  remotePort: 80,
  autoStart: true,
  active: false,
};

test("the form's entries become a rule only with sound ports, and a name and local port of their own", () => {
  for (const [entries, expected] of [
    [{ type: "remote", localPort: "9000", remotePort: "22" }, "-R9000 22"],
    [{ type: "dynamic", localPort: "1080", remotePort: "99999" }, "-D1080 0"],
    [{ localPort: "", remotePort: "22" }, text("tunnelManager.portRangeError")],
    [{ localPort: "9000", remotePort: "65536" }, text("tunnelManager.portRangeError")],
    [{ name: "web", localPort: "9000", remotePort: "22" }, text("tunnelManager.duplicateNameError")],
    [{ type: "dynamic", localPort: "8080" }, text("tunnelManager.duplicatePortError", { port: 8080 })],
  ] as const) {
    const result = ruleOf({ ...EMPTY_TUNNEL, ...entries }, [web]);
    assert.equal("rule" in result ? `${result.rule.name} ${result.rule.remotePort}` : result.problem, expected);
  }
});

test("a start is sent once and taken back when it fails; a burst of events loads the list once", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  core.handlers["tunnel:list"] = () => [web];
  core.handlers["tunnel:start"] = () => Promise.reject(new Error("port in use"));
  const { getState } = createTunnelStore("session");
  t.after(getState().follow());
  await settle();

  const starts = [getState().toggle(web), getState().toggle(web)];
  assert.equal(getState().tunnels?.[0]?.active, true);
  await Promise.all(starts);
  assert.deepEqual(
    [getState().tunnels, getState().pendingTunnelIds, core.callsOf("tunnel:start").length],
    [[web], [], 1],
  );
  assert.match(useAppStore.getState().notifications.at(-1)?.message ?? "", /: port in use$/);

  for (let event = 0; event < 5; event++) {
    core.emit("tunnel:status", "web", false);
    t.mock.timers.tick(150);
  }
  t.mock.timers.tick(50);
  assert.equal(core.callsOf("tunnel:list").length, 2);
});

test("a rule that could not start is not in the way of the next attempt", async () => {
  let rules: TunnelConfig[] = [];
  core.handlers["tunnel:list"] = () => rules;
  core.handlers["tunnel:remove"] = (_sessionId: string, id: string) => {
    rules = rules.filter((rule) => rule.id !== id);
  };
  core.handlers["tunnel:create"] = (_sessionId: string, rule: TunnelConfig) => {
    rules = [...rules, rule];
    if (rule.localPort === 80) throw new Error("port in use");
  };
  const { getState } = createTunnelStore("session");
  for (const [localPort, isCreated] of [
    ["80", false],
    ["8080", true],
  ] as const) {
    const result = ruleOf({ ...EMPTY_TUNNEL, name: "web", localPort, remotePort: "80" }, getState().tunnels ?? []);
    assert.ok("rule" in result);
    assert.equal(await getState().create(result.rule), isCreated);
  }
  assert.deepEqual(
    rules.map(({ localPort }) => localPort),
    [8080],
  );
});
