/*
 * Keeps the security page's state and runs its vault calls. A refresh reads the status and the
 * device list; changing a password or revoking a device ends in another refresh after a success,
 * so the page shows what the vault reports and not a guess. Errors end up in the store or in a
 * notice.
 */
import { create } from "zustand";
import { MIN_VAULT_PASSWORD_LENGTH } from "../../../bridge/limits.ts";
import type { TrustedDeviceInfo, VaultStatus } from "../../../bridge/records/vault.ts";
import type { Confirm } from "../../kit/question/confirm.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { logFailure } from "../../state/page-log.ts";
import { type PlainTextKey, t } from "../../texts/index.ts";

export type Passwords = Record<"current" | "next" | "confirmation", string>;

interface VaultState {
  status: VaultStatus | null;
  devices: TrustedDeviceInfo[];
  isLoading: boolean;
  /** Why the status could not be read; empty when it could. */
  error: string;
  hasDeviceListFailed: boolean;
  passwords: Passwords;
  /** The user cannot give the current password, and this computer opens the vault without it. */
  hasForgotten: boolean;
  isChangingPassword: boolean;
}

const NO_PASSWORDS: Passwords = { current: "", next: "", confirmation: "" };

/** What the security page shows, and what is typed into it, for as long as the dialog is open. */
export const useVaultStore = create<VaultState>()(() => ({
  status: null,
  devices: [],
  isLoading: true,
  error: "",
  hasDeviceListFailed: false,
  passwords: NO_PASSWORDS,
  hasForgotten: false,
  isChangingPassword: false,
}));

/**
 * Merges the given fields into the top level of the state and leaves the others as they are.
 */
const set = useVaultStore.setState;

/**
 * Puts back every field, typed passwords included. The settings dialog runs it when it unmounts.
 */
export const forgetVaultState = (): void => set(useVaultStore.getInitialState());

/**
 * The two reads have separate try blocks, so a failed status does not keep the devices from
 * loading. Each failure leaves the earlier value in place and sets its own flag, and isLoading
 * ends only after both have settled.
 */
export async function refreshVaultState(): Promise<void> {
  const { vault } = window.zyravik;
  set({ isLoading: true, error: "", hasDeviceListFailed: false });
  try {
    set({ status: await vault.status() });
  } catch (error) {
    set({ error: errorMessage(error) || t("settingsExt.vaultLoadFailed") });
  }
  try {
    set({ devices: await vault.listDevices() });
  } catch (error) {
    logFailure("settings", error);
    set({ hasDeviceListFailed: true });
  }
  set({ isLoading: false });
}

/**
 * Works on the passwords as they were at the start, so typing during the calls changes neither
 * what is checked nor what is sent. On a problem or an error the typed text stays for another try.
 */
export async function changeCredentialPassword(): Promise<void> {
  const { vault } = window.zyravik;
  const { passwords, hasForgotten } = useVaultStore.getState();
  set({ isChangingPassword: true });
  try {
    // Another window may have set a password since this page was opened.
    const status = await vault.status();
    // Stored before the check, so that the form can draw the field for the current password if the
    // check is about to ask for it.
    set({ status });
    const hasRecovery = status.portableRecoveryAvailable;
    const problem = findProblem(passwords, hasRecovery && !hasForgotten);
    if (problem) return notify("error", t(problem));
    // Replacing needs both a password that exists and the user's word that it is forgotten. If
    // none exists, hasForgotten has no effect, and the change is sent with an empty current
    // password.
    if (hasRecovery && hasForgotten) await vault.replacePassword(passwords.next);
    else await vault.changePassword(hasRecovery ? passwords.current : "", passwords.next);
  } catch (error) {
    return notify("error", errorMessage(error) || t("settingsExt.passwordUpdateFailed"));
  } finally {
    // Runs on the early returns too; otherwise a rejected password would leave the dialog busy and
    // impossible to close.
    set({ isChangingPassword: false });
  }
  set({ passwords: NO_PASSWORDS, hasForgotten: false });
  notify("success", t("settingsExt.passwordUpdated"));
  await refreshVaultState();
}

/**
 * Returns the first problem only, in the order current, length, confirmation. A password of
 * exactly the minimum length passes, and nothing is trimmed, so a trailing space counts as a
 * difference.
 */
function findProblem({ current, next, confirmation }: Passwords, needsCurrent: boolean): PlainTextKey | undefined {
  if (needsCurrent && !current) return "settingsExt.currentPasswordRequired";
  if (next.length < MIN_VAULT_PASSWORD_LENGTH) return "settingsExt.passwordMinLength";
  return next === confirmation ? undefined : "settingsExt.passwordMismatch";
}

/**
 * Does nothing unless the user confirms. A failed call gives a notice and skips the refresh, so
 * the device stays listed.
 */
export async function revokeDevice({ id, name }: TrustedDeviceInfo, confirm: Confirm): Promise<void> {
  const question = {
    title: t("settingsExt.revokeDeviceTitle"),
    message: t("settingsExt.revokeDeviceMessage", { name }),
  };
  if (!(await confirm({ ...question, danger: true }))) return;
  try {
    await window.zyravik.vault.revokeDevice(id);
  } catch (error) {
    return notify("error", errorMessage(error) || t("settingsExt.deviceRevokeFailed"));
  }
  notify("success", t("settingsExt.deviceRevoked"));
  await refreshVaultState();
}
