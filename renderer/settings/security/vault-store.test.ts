/*
 * Plays through a password change with a simulated vault whose answer changes between two calls.
 * It checks both what the store tells the user and which arguments reach the vault.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { core } from "../../../tests/support/page-globals.ts";
import { useAppStore } from "../../state/app-store.ts";
import { t } from "../../texts/index.ts";
import { changeCredentialPassword, refreshVaultState, useVaultStore } from "./vault-store.ts";

test("a password that another window has set meanwhile is asked for, unless it is forgotten", async () => {
  // The status handler reads this variable at every call, so setting it to true later acts like a
  // second window that has just set a password.
  let portableRecoveryAvailable = false;
  core.handlers["vault:status"] = () => ({ portableRecoveryAvailable });
  core.handlers["vault:list-devices"] = () => [];
  core.handlers["vault:change-password"] = () => {};
  await refreshVaultState();
  portableRecoveryAvailable = true;
  // The current password is left empty on purpose: the store still believes that none exists, and
  // only the fresh status read during the change reveals that one is needed.
  const passwords = { current: "", next: "correct horse", confirmation: "correct horse" };
  useVaultStore.setState({ passwords });
  await changeCredentialPassword();
  assert.equal(useAppStore.getState().notifications.at(-1)?.message, t("settingsExt.currentPasswordRequired"));
  assert.equal(useVaultStore.getState().status?.portableRecoveryAvailable, true); // draws the field for it
  useVaultStore.setState({ passwords: { ...passwords, current: "old horse" } });
  await changeCredentialPassword();
  // Exactly one call is expected, which also proves that the first attempt stopped before it
  // reached the vault.
  assert.deepEqual(core.callsOf("vault:change-password"), [["old horse", "correct horse"]]);

  // The earlier success emptied the typed passwords, so they are set again. With hasForgotten the
  // empty current one is accepted, and the replacing call gets the new password alone.
  core.handlers["vault:replace-password"] = () => {};
  useVaultStore.setState({ passwords, hasForgotten: true });
  await changeCredentialPassword();
  assert.deepEqual(core.callsOf("vault:replace-password"), [["correct horse"]]);
  assert.equal(useVaultStore.getState().hasForgotten, false);
});
