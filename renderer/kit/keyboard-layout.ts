import { hasCommandKey } from "./typed-keys.ts";

/** The signs of a US keyboard, by the codes that browsers give to their keys. */
const SIGNS: Record<number, string> = {
  186: ";",
  187: "=",
  188: ",",
  189: "-",
  190: ".",
  191: "/",
  192: "`",
  219: "[",
  220: "\\",
  221: "]",
  222: "'",
};
const OTHER_SCRIPT = /^(?![\p{Script=Latin}\p{Script=Common}])[\p{L}\p{M}]$/u;

/**
 * Whatever listens to keys goes by their characters. Beside Ctrl, Alt or Meta, a letter of another script means the key
 * that a US keyboard has in its place: Ctrl+С of a Russian one is Ctrl+C. Call this before anything else listens.
 */
export function readCommandsInLatin(): void {
  const translate = (event: KeyboardEvent) => {
    if (!hasCommandKey(event) || !OTHER_SCRIPT.test(event.key)) return;
    const letter = /^\w$/.exec(String.fromCharCode(event.keyCode))?.[0];
    const key = SIGNS[event.keyCode] ?? (event.shiftKey ? letter : letter?.toLowerCase());
    if (key) Object.defineProperty(event, "key", { value: key });
  };
  window.addEventListener("keydown", translate, true);
}

/** These have a control character in a terminal. */
const CONTROL_SIGN = /^[@[\\\]^_`{|}~/?]$/;

/**
 * The digit that is meant by a key with Ctrl. Where digits need Shift, as on a French keyboard, that is left out, unless
 * the sign on the key means something itself.
 */
export function digitWithControl(event: KeyboardEvent): string | undefined {
  const { key, code, ctrlKey, altKey, metaKey, shiftKey } = event;
  if (!ctrlKey || altKey || metaKey || event.getModifierState("AltGraph")) return undefined;
  if (/^\d$/.test(key)) return key;
  return shiftKey || CONTROL_SIGN.test(key) ? undefined : /^Digit(\d)$/.exec(code)?.[1];
}
