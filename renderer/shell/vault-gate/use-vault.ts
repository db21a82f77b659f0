import { useCallback, useEffect, useRef, useState } from "react";
import { MIN_VAULT_PASSWORD_LENGTH } from "../../../bridge/limits.ts";
import type { VaultStatus } from "../../../bridge/records/vault.ts";
import { errorMessage } from "../../state/error-message.ts";
import { startContent } from "../../state/start-content.ts";
import { t } from "../../texts/index.ts";
import type { PlainTextKey } from "../../texts/keys.ts";

/** The vault's state as this window last read it, and what the gate can do about it. */
export function useVault() {
  const [status, setStatus] = useState<VaultStatus | null>(startContent?.vault ?? null);
  const [error, setError] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const isRunning = useRef(false);

  /** Runs one operation at a time and takes over the status it ends with. */
  const run = useCallback(async (operation: () => Promise<VaultStatus>, failure: PlainTextKey) => {
    if (isRunning.current) return;
    isRunning.current = true;
    setIsBusy(true);
    setError("");
    try {
      setStatus(await operation());
    } catch (reason) {
      setError(errorMessage(reason) || t(failure));
    } finally {
      isRunning.current = false;
      setIsBusy(false);
    }
  }, []);

  const read = useCallback(
    () =>
      run(async () => {
        const found = await window.zyravik.vault.status();
        if (found.configured || found.keyRing === "asking") return found;
        try {
          await window.zyravik.vault.setupAuto();
        } catch (reason) {
          // Where the system has no place for a key, this status lets the user create the vault with a credential password.
          if (found.keyRing === "locked") setStatus(found);
          throw reason;
        }
        return window.zyravik.vault.status();
      }, "credentialVault.readStatusFailed"),
    [run],
  );

  useEffect(() => {
    if (!startContent) void read();
  }, [read]);

  const isKeyRingAsking = status?.unlocked === false && status.keyRing === "asking";
  useEffect(() => {
    if (!isKeyRingAsking) return;
    window.zyravik.vault.openKeyRing().then(
      (found) => (found.configured ? setStatus(found) : void read()),
      (reason) => {
        setStatus(null);
        setError(errorMessage(reason));
      },
    );
  }, [isKeyRingAsking, read]);

  const change = (operation: () => Promise<void>, failure: PlainTextKey) =>
    run(() => operation().then(window.zyravik.vault.status), failure);

  function withPassword(operation: (password: string) => Promise<void>, password: string): void {
    if (password.length < MIN_VAULT_PASSWORD_LENGTH) setError(t("credentialVault.passwordTooShort"));
    else void change(() => operation(password), "credentialVault.operationFailed");
  }

  return {
    status,
    error,
    isBusy,
    read,
    openKeyRing: () => setStatus((found) => found && { ...found, keyRing: "asking" }),
    unlock: (password: string) => withPassword(window.zyravik.vault.unlock, password),
    setup: (password: string, repeated: string) => {
      // A password that is too short is reported before the repetition is compared.
      const isDifferent = password.length >= MIN_VAULT_PASSWORD_LENGTH && password !== repeated;
      if (isDifferent) setError(t("credentialVault.passwordsDiffer"));
      else withPassword(window.zyravik.vault.setup, password);
    },
    reset: () => change(window.zyravik.vault.resetUnrecoverable, "credentialVault.resetFailed"),
  };
}

export type Vault = ReturnType<typeof useVault>;
