import { START_CONTENT_ID, type StartContent } from "../../bridge/records/start-content.ts";

// The stores are also tested without a page.
const element = globalThis.document?.getElementById(START_CONTENT_ID);
element?.remove();

/** Absent when the core could not give it, which is then asked for all of it. */
export const startContent: StartContent | undefined = element ? JSON.parse(element.textContent) : undefined;
