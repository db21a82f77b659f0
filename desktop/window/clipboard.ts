import type Protocol from "devtools-protocol";
import type { Session } from "../browser/connection.ts";
import type { DisplayServer } from "../display/display-server.ts";

const PART_LENGTH = 1024 * 1024;
/** Limits how long a page that hangs can block the clipboard for the whole application. */
const CLIPBOARD_TIMEOUT_MS = 10_000;

type WithPage = <Value>(work: (page: Session) => Promise<Value>) => Promise<Value>;

/**
 * The system's clipboard. It is used by one call at a time, in order, so that the last copy wins and a paste that
 * follows a copy gets the new text.
 */
export class Clipboard {
  #lastUse: Promise<unknown> = Promise.resolve();

  read(withPage: WithPage, display?: DisplayServer): Promise<string> {
    return this.#use(async () => (await display?.readClipboard?.()) ?? withPage(readText));
  }

  write(withPage: WithPage, text: string, display?: DisplayServer): Promise<void> {
    return this.#use(async () => {
      await withPage((page) => writeText(page, text));
      await display?.awaitCopy?.();
    });
  }

  #use<Value>(work: () => Promise<Value>): Promise<Value> {
    const use = this.#lastUse.then(() => withTimeout(work()));
    this.#lastUse = use.catch(() => {});
    return use;
  }
}

async function withTimeout<Value>(work: Promise<Value>): Promise<Value> {
  const { promise: timeout, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new Error("The clipboard does not answer")), CLIPBOARD_TIMEOUT_MS);
  try {
    return await Promise.race([work, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

async function readText(page: Session): Promise<string> {
  const { result } = await withFocus(page, () => evaluate(page, "navigator.clipboard.readText()"));
  return result.value ?? "";
}

async function writeText(page: Session, text: string): Promise<void> {
  const { result } = await page.send("Runtime.evaluate", { expression: "[]" });
  const parts = result.objectId ?? "";
  const call = async (declaration: string, ...values: string[]) =>
    failIfThrown(
      await page.send("Runtime.callFunctionOn", {
        objectId: parts,
        functionDeclaration: declaration,
        arguments: values.map((value) => ({ value })),
        awaitPromise: true,
        userGesture: true,
      }),
    );
  try {
    for (let start = 0; start < text.length; start += PART_LENGTH) {
      await call("function (part) { this.push(part); }", text.slice(start, start + PART_LENGTH));
    }
    await withFocus(page, () => call("function () { return navigator.clipboard.writeText(this.join('')); }"));
  } finally {
    page.notify("Runtime.releaseObject", { objectId: parts });
  }
}

/**
 * The browser lets a page use the clipboard only while the page has the focus. The core may need it at any time, so the
 * focus is emulated where necessary.
 */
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
  return failIfThrown(await page.send("Runtime.evaluate", { expression, ...options }));
}

function failIfThrown<Answer extends Protocol.Runtime.EvaluateResponse>(answer: Answer): Answer {
  const problem = answer.exceptionDetails;
  if (problem) throw new Error(problem.exception?.description ?? problem.text);
  return answer;
}
