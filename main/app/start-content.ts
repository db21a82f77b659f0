import { START_CONTENT_ID, type StartContent } from "../../bridge/records/start-content.ts";
import type { PageResponse } from "../../desktop/types.ts";
import { connectionStore, getCredentialVault } from "../store/stores.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

/** Puts into a window's HTML what it shows first. A page that does not find it there asks for it. */
export async function withStartContent(response: PageResponse): Promise<PageResponse> {
  try {
    const vault = await getCredentialVault().status();
    if (!vault.unlocked || !response.body) return response;
    const [connections, folders] = await Promise.all([connectionStore.getAll(), connectionStore.getFolders()]);
    const content: StartContent = { vault, connections, folders };
    // No text in it can end the element.
    const json = JSON.stringify(content).replaceAll("<", "\\u003c");
    const element = `<script type="application/json" id="${START_CONTENT_ID}">${json}</script>`;
    const html = Buffer.from(response.body).toString();
    return { ...response, body: html.replace("</body>", () => `${element}</body>`) };
  } catch (error) {
    debugLog("window", messageOf(error)); // the page gets the same failure, and reports it
    return response;
  }
}
