import { type ReactNode, useEffect } from "react";
import { isDetachedWindow } from "../../state/window-kind.ts";
import { CredentialPasswordSetup, LockedWithoutPassword, StatusFailure, Unlocking } from "./screens.tsx";
import { useVault } from "./use-vault.ts";

/** Shows the workbench once the vault with the user's secrets is open; until then, nothing of it exists in the page. */
export function CredentialVaultGate({ children }: { children: ReactNode }) {
  const vault = useVault();
  const { status, error } = vault;
  const isLocked = !status?.unlocked && (status !== null || error !== "");

  const isAsking = status?.unlocked === false;
  useEffect(() => {
    if (isAsking) window.zyravik.updater.windowDrawn();
  }, [isAsking]);

  // Brings a detached window to the front, although it cannot take its tab yet.
  useEffect(() => {
    if (isDetachedWindow && isLocked) window.zyravik.system.rendererReady(undefined);
  }, [isLocked]);

  if (status?.unlocked) return children;
  if (!status) return error && <StatusFailure vault={vault} />;
  if (status.portableRecoveryAvailable) return <Unlocking vault={vault} />;
  const isLockedForNow = status.configured || status.keyRing === "asking";
  return isLockedForNow ? <LockedWithoutPassword vault={vault} /> : <CredentialPasswordSetup vault={vault} />;
}
