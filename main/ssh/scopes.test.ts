import assert from "node:assert/strict";
import { after, test } from "node:test";
import { startSshCore } from "../../tests/support/ssh-core.ts";
import { freePort, startSshServer } from "../../tests/support/ssh-server.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const core = await startSshCore({ after });
// Imported only now, because the core's modules must find the test's own directories when they are loaded.
const { sessionAccess } = await import("../ipc/access.ts");
const { windowScope } = await import("../ipc/pages.ts");
const { openSessionIds, sessionScope } = await import("./scopes.ts");
const { attachSshWindowListeners } = await import("./session-handlers.ts");
const { tunnelManager } = await import("./tunnels/tunnel-manager.ts");

for (const closed of ["tab", "window"] as const) {
  test(`a session keeps its state over a disconnect, and nothing once its ${closed} is closed`, async (t) => {
    const server = await startSshServer(t);
    const page = core.openPage(t);
    const connection = server.connection({ knownHosts: [] });
    const id = await page.zyravik.ssh.connect(connection);
    const session = page.session(id);
    page.zyravik.ssh.resize(id, 133, 41);
    await session.waitForEvent("host key");
    page.zyravik.ssh.respondHostKey(id, true);
    await session.waitForEvent("connected");
    const rule = { id: "rule", name: "rule", remotePort: 0, autoStart: true, active: false };
    await page.zyravik.tunnel.create(id, { ...rule, type: "dynamic", localPort: await freePort() });
    const ended: string[] = [];
    t.after(core.sshManager.on("lost", (lost) => lost === id && ended.push("link")));
    sessionScope(id).defer(() => ended.push("session"));
    sessionScope(id).defer(() => assert.fail("a failing service must not stop the others"));
    windowScope(page.bridged.windowId).defer(() => ended.push("window"));

    await page.zyravik.ssh.disconnect(id);
    assert.deepEqual(ended, ["link"]);
    assert.equal(tunnelManager.list(id).length, 1);
    await page.zyravik.ssh.reconnect(id, connection);
    await session.waitForEvent("connected", 2);
    session.type("stty size\n");
    await session.shows("41 133");

    if (closed === "tab") await page.zyravik.ssh.disconnect(id, true);
    else page.bridged.close();
    await waitUntil(() => ended.includes("session") && tunnelManager.list(id).length === 0);
    assert.deepEqual(ended, ["link", ...(closed === "window" ? ["window"] : []), "link", "session"]);
    assert.equal(sessionAccess.ownerOf(id), undefined);
    assert.ok(!openSessionIds().includes(id) && !core.sshManager.getSessionIds().includes(id));

    // A new session with the same id would inherit a host key or terminal size that was left.
    const nextPage = core.openPage(t);
    const next = nextPage.session(id);
    attachSshWindowListeners(id, nextPage.bridged.windowId);
    await nextPage.zyravik.ssh.reconnect(id, connection);
    await next.waitForEvent("host key");
    nextPage.zyravik.ssh.respondHostKey(id, true);
    await next.waitForEvent("connected");
    next.type("stty size\n");
    await next.shows(/\b(?!41 133)\d+ \d+\r/);
  });
}
