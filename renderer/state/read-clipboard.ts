/** The program that owns the clipboard may hang, and the keyboard waits for its answer. */
const TIMEOUT_MS = 3000;

/** The clipboard's text; none when it does not answer. The browser's own paste would hold up the page for minutes. */
export function readClipboard(): Promise<string | undefined> {
  const timeout = new Promise<undefined>((resolve) => setTimeout(resolve, TIMEOUT_MS));
  return Promise.race([window.zyravik.system.clipboardRead().catch(() => undefined), timeout]);
}
