import type { PagePort } from "../types.ts";
import type { CallDesktop, PageCall } from "./page-call.ts";

/**
 * The page's end of the channel to the core. The desktop sends messages through the global function `receiverName`.
 * Part of `pageScript`.
 */
export function openPort(
  calls: typeof PageCall,
  desktop: CallDesktop,
  receiverName: string,
  pathForFile: PagePort["pathForFile"],
): PagePort {
  const PART_LENGTH = 256 * 1024;

  const waiting: string[] = [];
  let listener: PagePort["onMessage"] = null;
  const deliver = (text: string) => {
    if (!listener) return void waiting.push(text);
    try {
      listener(text);
    } catch (error) {
      // An error in handling one message must not keep the following ones from being delivered.
      reportError(error);
    }
  };

  let unfinished = "";
  Object.defineProperty(window, receiverName, {
    value: (texts: (string | (() => void))[], isLastUnfinished: boolean) => {
      texts.forEach((sent, index) => {
        // A long text is sent as a comment inside a function, which the browser reads faster than a string.
        const text = typeof sent === "string" ? sent : String(sent).slice("()=>{/*:".length, -"*/}".length);
        const whole = unfinished + text;
        const isUnfinished = isLastUnfinished && index === texts.length - 1;
        unfinished = isUnfinished ? whole : "";
        if (!isUnfinished) deliver(whole);
      });
    },
  });

  return {
    send(text) {
      let start = 0;
      while (text.length - start > PART_LENGTH) {
        // A part must not end within a surrogate pair, because half a pair would not arrive intact.
        const isCut = /[\uD800-\uDBFF]/.test(text[start + PART_LENGTH - 1] ?? "");
        const end = start + PART_LENGTH - (isCut ? 1 : 0);
        desktop(calls.messagePart + text.slice(start, end));
        start = end;
      }
      desktop(calls.message + text.slice(start));
    },
    get onMessage() {
      return listener;
    },
    set onMessage(next) {
      listener = next;
      if (next) for (const text of waiting.splice(0)) deliver(text);
    },
    pathForFile,
  };
}
