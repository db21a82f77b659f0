/**
 * The environment variable that the installer sets when it starts the newly installed version. The installer then
 * listens on that process's IPC channel.
 */
export const FIRST_START_VARIABLE = "ZYRAVIK_UPDATE_FIRST_START";
/** The exit code of this process if its window stays empty. */
export const EMPTY_WINDOW_EXIT_CODE = 70;

const ASKING_INTERVAL_MS = 10_000;

/**
 * Whether an installer is waiting to learn if this version starts. In case of failure, the installer reports it and
 * rolls back.
 */
export const isInstallerWaiting = (): boolean => isFirstStart && process.connected;

const isFirstStart = process.env[FIRST_START_VARIABLE] === "1";
delete process.env[FIRST_START_VARIABLE];

export function confirmStartToInstaller(): void {
  // If the installer is no longer waiting, it has kept this version, and needs no message.
  if (isInstallerWaiting()) process.send?.("started", () => {});
}

/**
 * Tells the installer regularly that the user is being asked something. A message box before the first window can stay
 * open for any time, and the installer must not take that for a failed start.
 */
export async function whileUserIsAsked<Answer>(question: Promise<Answer>): Promise<Answer> {
  const tell = () => void (isInstallerWaiting() && process.send?.("asking", () => {}));
  const timer = setInterval(tell, ASKING_INTERVAL_MS);
  return question.finally(() => clearInterval(timer));
}
