/*
 * Lets code use window.zyravik with the types of the bridge's catalogue.
 */
import type { Zyravik } from "../bridge/catalogue.ts";

declare global {
  interface Window {
    readonly zyravik: Zyravik;
  }
}
