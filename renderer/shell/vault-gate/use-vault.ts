import { useCallback, useEffect, useRef, useState } from "react";
import type { VaultStatus } from "../../../bridge/records/vault.ts";
import { errorMessage } from "../../state/error-message.ts";
import { t } from "../../texts/index.ts";
import type { PlainTextKey } from "../../texts/keys.ts";

const MIN_PASSWORD_LENGTH = 8;

/** The vault's state as this window last read it, and what the gate can do about it. */
export function useVault() {
  const [status, setStatus] = useState<VaultStatus | null>(null);
  const [error, setError] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const isRunning = useRef(false);

  /** Runs one operation at a time, then reads the status; answers whether that succeeded. */
  const run = useCallback(async (operation: () => Promise<void>, failure: PlainTextKey): Promise<boolean> => {
    if (isRunning.current) return false;
    isRunning.current = true;
    setIsBusy(true);
    setError("");
    try {
      await operation();
      setStatus(await window.zyravik.vault.status());
      return true;
    } catch (reason) {
      setError(errorMessage(reason) || t(failure));
      return false;
    } finally {
      isRunning.current = false;
      setIsBusy(false);
    }
  }, []);

  const read = useCallback(
    () =>
      run(async () => {
        const found = await window.zyravik.vault.status();
        if (found.configured) return;
        try {
          await window.zyravik.vault.setupAuto();
        } catch (reason) {
          // Known from here on: the vault is still to be made, and a master password can do it.
          setStatus(found);
          throw reason;
        }
      }, "credentialVault.readStatusFailed"),
    [run],
  );

  useEffect(() => {
    void read();
  }, [read]);

  async function withPassword(operation: (password: string) => Promise<void>, password: string): Promise<boolean> {
    if (password.length >= MIN_PASSWORD_LENGTH)
      return run(() => operation(password), "credentialVault.operationFailed");
    setError(t("credentialVault.passwordTooShort"));
    return false;
  }

  return {
    status,
    error,
    isBusy,
    read,
    unlock: (password: string) => withPassword(window.zyravik.vault.unlock, password),
    setup: (password: string, repeated: string) => {
      if (password === repeated) return withPassword(window.zyravik.vault.setup, password);
      setError(t("credentialVault.passwordsDiffer"));
    },
    reset: () => run(window.zyravik.vault.resetUnrecoverable, "credentialVault.resetFailed"),
  };
}

export type Vault = ReturnType<typeof useVault>;
