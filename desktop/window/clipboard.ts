import type { Session } from "../browser/connection.ts";

const PART_LENGTH = 1024 * 1024;

export async function readClipboard(page: Session): Promise<string> {
  const { result } = await withFocus(page, () => evaluate(page, "navigator.clipboard.readText()"));
  return result.value ?? "";
}

export async function writeClipboard(page: Session, text: string): Promise<void> {
  await evaluate(page, "globalThis.clipboardParts = []");
  for (let start = 0; start < text.length; start += PART_LENGTH) {
    const part = JSON.stringify(text.slice(start, start + PART_LENGTH));
    await evaluate(page, `void globalThis.clipboardParts.push(${part})`);
  }
  const write = `{
    const text = globalThis.clipboardParts.join("");
    delete globalThis.clipboardParts;
    navigator.clipboard.writeText(text);
  }`;
  await withFocus(page, () => evaluate(page, write));
}

/** A page may use the clipboard only while it has the focus. The program may at any time. */
async function withFocus<Value>(page: Session, work: () => Promise<Value>): Promise<Value> {
  const { result } = await evaluate(page, "document.hasFocus()");
  if (result.value) return work();
  await page.send("Emulation.setFocusEmulationEnabled", { enabled: true });
  try {
    return await work();
  } finally {
    page.notify("Emulation.setFocusEmulationEnabled", { enabled: false });
  }
}

async function evaluate(page: Session, expression: string) {
  const options = { awaitPromise: true, returnByValue: true, userGesture: true };
  const answer = await page.send("Runtime.evaluate", { expression, ...options });
  const problem = answer.exceptionDetails;
  if (problem) throw new Error(problem.exception?.description ?? problem.text);
  return answer;
}
