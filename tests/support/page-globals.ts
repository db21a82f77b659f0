import { bridgeScript } from "../../bridge/zyravik.ts";
import { StandInCore } from "./stand-in-core.ts";

/** The core that the stores of this process talk to. Import it before them: it also makes what they need of a page. */
export const core = new StandInCore();

const noClasses = { add() {}, remove() {} };
Object.assign(globalThis, {
  window: globalThis,
  location: { search: "" },
  document: { documentElement: { dataset: {}, classList: noClasses }, getElementById: () => null },
  requestAnimationFrame: (callback: () => void) => queueMicrotask(callback),
});

const stored = new Map<string, string>();
Object.defineProperty(globalThis, "localStorage", {
  configurable: true,
  value: {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  },
});

const port = { send: (text: string) => core.receive(text), onMessage: (_text: string) => {} };
core.send = (text) => port.onMessage(text);
// biome-ignore lint/security/noGlobalEval: the bridge is handed to pages as text, here as there
globalThis.eval(bridgeScript)(port);
