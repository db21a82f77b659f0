/** The installer sets it for the version that it has just installed, and listens on the IPC channel of that process. */
export const FIRST_START_VARIABLE = "ZYRAVIK_UPDATE_FIRST_START";

/** True while an installer waits to learn whether this version starts. It reports a failure itself, and rolls back. */
export const isInstallerWaiting = (): boolean => isFirstStart && process.connected;

const isFirstStart = process.env[FIRST_START_VARIABLE] === "1";
delete process.env[FIRST_START_VARIABLE];

export function confirmStartToInstaller(): void {
  // An installer that has stopped waiting keeps this version anyway.
  if (isInstallerWaiting()) process.send?.("started", () => {});
}
