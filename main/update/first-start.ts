/** The installer sets it for the version that it has just installed, and listens on the IPC channel of that process. */
export const FIRST_START_VARIABLE = "ZYRAVIK_UPDATE_FIRST_START";
/** What this process ends with when its window stays empty. */
export const EMPTY_WINDOW_EXIT_CODE = 70;

const ASKING_INTERVAL_MS = 10_000;

/** True while an installer waits to learn whether this version starts. It reports a failure itself, and rolls back. */
export const isInstallerWaiting = (): boolean => isFirstStart && process.connected;

const isFirstStart = process.env[FIRST_START_VARIABLE] === "1";
delete process.env[FIRST_START_VARIABLE];

export function confirmStartToInstaller(): void {
  // An installer that has stopped waiting keeps this version anyway.
  if (isInstallerWaiting()) process.send?.("started", () => {});
}

/** A box that comes before the window can stay open for any time, which the installer must not take for a failure. */
export async function whileUserIsAsked<Answer>(question: Promise<Answer>): Promise<Answer> {
  const tell = () => void (isInstallerWaiting() && process.send?.("asking", () => {}));
  const timer = setInterval(tell, ASKING_INTERVAL_MS);
  return question.finally(() => clearInterval(timer));
}
