import { setTimeout as sleep } from "node:timers/promises";
import type { X11Client, X11Event } from "x11";

/**
 * The program that owns the clipboard may hang, and the user's keys wait for the text. The time is counted in turns of our
 * own, because a busy machine holds up the owner as much as us.
 */
const TURN_MS = 100;
const ANSWER_TURNS = 25;
/** The browser takes the clipboard a moment after its page has copied something. */
const COPY_TIMEOUT_MS = 300;
/** The whole value, whatever its length. */
const MAX_PROPERTY_FIELDS = 0x1fffffff;
const NEW_VALUE = 0;

/** The clipboard of an X11 display. The program that has copied a text keeps it, and is asked for it. */
export class X11Clipboard {
  static readonly NAMES = ["CLIPBOARD", "UTF8_STRING", "INCR", "ZYRAVIK_PASTED"];

  readonly #client: X11Client;
  readonly #root: number;
  readonly #propertyChanges: number;
  readonly #isOfBrowser: (window: number) => boolean;

  constructor(client: X11Client, root: number, propertyChanges: number, isOfBrowser: (window: number) => boolean) {
    this.#client = client;
    this.#root = root;
    this.#propertyChanges = propertyChanges;
    this.#isOfBrowser = isOfBrowser;
  }

  /** Returns undefined if the browser owns the clipboard, and fails if another owner does not answer. */
  async read(): Promise<string | undefined> {
    const owner = await this.#owner();
    if (!owner) return "";
    if (this.#isOfBrowser(owner)) return undefined;
    const { UTF8_STRING = 0, STRING } = this.#client.atoms;
    const text = (await this.#ask(UTF8_STRING))?.toString("utf8");
    return text ?? (await this.#ask(STRING))?.toString("latin1") ?? "";
  }

  /** Completes when the browser owns the clipboard. */
  async awaitCopy(): Promise<void> {
    const end = performance.now() + COPY_TIMEOUT_MS;
    while (!this.#isOfBrowser(await this.#owner()) && performance.now() < end) await sleep(5);
  }

  #owner(): Promise<number> {
    return new Promise((resolve) => {
      this.#client.GetSelectionOwner(this.#client.atoms.CLIPBOARD ?? 0, (error, owner) => {
        resolve(error ? 0 : owner);
        return true;
      });
    });
  }

  /** Returns undefined if the owner has no text of this type. */
  async #ask(type: number): Promise<Buffer | undefined> {
    const client = this.#client;
    const { CLIPBOARD = 0, ZYRAVIK_PASTED = 0, INCR } = client.atoms;
    // Each question has a window of its own, so that an answer which comes too late is not taken for the next one.
    const window = client.AllocID();
    client.CreateWindow(window, this.#root, 0, 0, 1, 1);
    client.ChangeWindowAttributes(window, { eventMask: this.#propertyChanges });

    const { promise, resolve, reject } = Promise.withResolvers<Buffer | undefined>();
    // A long text comes in parts, each of them when the one before has been taken. An empty one is the last.
    let isLong = false;
    const parts: Buffer[] = [];
    const take = () =>
      client.GetProperty(1, window, ZYRAVIK_PASTED, 0, 0, MAX_PROPERTY_FIELDS, (error, property) => {
        if (error) reject(error);
        else if (property.type === INCR) isLong = true;
        else parts.push(property.data);
        if (!isLong || parts.at(-1)?.length === 0) resolve(Buffer.concat(parts));
        return true;
      });
    const handle = ({ name, requestor, property, wid, state }: X11Event) => {
      const isNextPart = isLong && name === "PropertyNotify" && wid === window && state === NEW_VALUE;
      if (isNextPart || (requestor === window && property)) take();
      else if (requestor === window) resolve(undefined);
    };
    let turns = 0;
    const timer = setInterval(() => {
      turns += 1;
      if (turns === ANSWER_TURNS) reject(new Error("The clipboard does not answer"));
    }, TURN_MS);
    client.on("event", handle);
    client.ConvertSelection(window, CLIPBOARD, type, ZYRAVIK_PASTED, 0);
    try {
      const text = await promise;
      // Not after a failure: many a program ends when it answers a window that has gone, and its text with it.
      client.DestroyWindow(window);
      return text;
    } finally {
      clearInterval(timer);
      client.off("event", handle);
    }
  }
}
