import { START_CONTENT_ID, type StartContent } from "../../bridge/records/start-content.ts";
import type { PageResponse } from "../../desktop/types.ts";
import { connectionStore, getCredentialVault } from "../store/stores.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

/**
 * Adds the data that a window shows first to its HTML, which saves requests. If the data is missing, the page requests
 * it.
 */
export async function withStartContent(response: PageResponse): Promise<PageResponse> {
  try {
    const vault = await getCredentialVault().status();
    if (!vault.unlocked || !response.body) return response;
    const [connections, folders] = await Promise.all([connectionStore.getAll(), connectionStore.getFolders()]);
    const content: StartContent = { vault, connections, folders };
    // Without any `<`, no text in the data can close the element.
    const json = JSON.stringify(content).replaceAll("<", "\\u003c");
    const element = `<script type="application/json" id="${START_CONTENT_ID}">${json}</script>`;
    const html = Buffer.from(response.body).toString();
    return { ...response, body: html.replace("</body>", () => `${element}</body>`) };
  } catch (error) {
    debugLog("window", messageOf(error)); // the page then requests the data, and reports the same failure
    return response;
  }
}
