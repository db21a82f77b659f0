import assert from "node:assert/strict";
import test from "node:test";
import { core } from "../../../tests/support/page-globals.ts";
import { connection } from "../../../tests/support/records.ts";
import { waitUntil } from "../../../tests/support/wait.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { retryWithPassword } from "./password-retry.ts";

test("only the attempt that the password was typed for decides whether it is kept", async () => {
  core.connections = [connection()];
  const saved: unknown[] = [];
  core.handlers["system:encrypt-password"] = (text: string) => `sealed ${text}`;
  core.handlers["store:save-connection"] = ({ password }: { password: string }) => saved.push(password);
  const { addSession, loadConnections } = useConnectionStore.getState();
  addSession({ id: "s", connectionId: "web", connectionName: "", host: "", status: "connecting", cols: 80, rows: 24 });
  await loadConnections();
  const retry = (password: string) =>
    retryWithPassword(
      { sessionId: "s", connection: connection(), error: "", refusal: "authentication" },
      password,
      true,
    );

  core.handlers["ssh:reconnect"] = () => Promise.reject(new Error("the vault is locked"));
  await retry("never tried");
  // As on a busy page, which receives the outcome together with the answer to its request.
  core.handlers["ssh:reconnect"] = async (_sessionId: string, { password }: { password: string }) => {
    assert.equal(password, "sealed right");
    await null;
    core.emit("ssh:connected", "s");
  };
  await retry("right");
  await waitUntil(() => saved.length > 0);
  assert.deepEqual(saved, ["sealed right"]);
});
