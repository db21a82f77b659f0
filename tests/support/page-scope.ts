import { bridgeScript } from "../../bridge/zyravik.ts";
import type { PagePort } from "../../desktop/types.ts";

/** Makes what the stores of a page need beside their core, in a process or thread without a browser. */
export function makePageScope(port: PagePort): void {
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
  // biome-ignore lint/security/noGlobalEval: the bridge is handed to pages as text, here as there
  globalThis.eval(bridgeScript)(port);
}
