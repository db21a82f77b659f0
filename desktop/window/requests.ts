import type Protocol from "devtools-protocol";
import type { Session } from "../browser/connection.ts";
import { LOCAL_ASSET_SCHEME, MAX_RESPONSE_BYTES, PAGE_ORIGIN, type PageRequest, type PageResponse } from "../types.ts";

export interface RequestRules {
  answerRequest(request: Omit<PageRequest, "windowId">): PageResponse | Promise<PageResponse>;
  isOwnPage(address: string): boolean;
  openOutside(address: string): void;
  log(message: string): void;
}

/** Answers the page's requests without a server, and keeps its main frame on the application's own pages. */
export function interceptRequests(
  page: Session,
  mainFrameId: string,
  rules: RequestRules,
  hasBridge: Promise<unknown>,
): void {
  async function handle({ requestId, request, frameId, resourceType }: Protocol.Fetch.RequestPausedEvent) {
    if (frameId === mainFrameId && resourceType === "Document" && !rules.isOwnPage(request.url)) {
      page.notify("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      return rules.openOutside(request.url);
    }
    if (!isOurs(request.url)) return page.notify("Fetch.continueRequest", { requestId });
    const { encodedBody, ...response } = await answer(request, rules);
    // Otherwise the first document could load before the bridge script has been registered.
    await hasBridge;
    page.notify("Fetch.fulfillRequest", { requestId, ...response }, { name: "body", text: encodedBody });
  }
  page.on("Fetch.requestPaused", (event) => void handle(event));
  // The last pattern includes every document, so that the main frame cannot leave the application's pages. Frames may
  // show other documents, which come from the loopback address.
  const patterns = [
    { urlPattern: `${PAGE_ORIGIN}/*` },
    { urlPattern: `${LOCAL_ASSET_SCHEME}*` },
    { urlPattern: "*", resourceType: "Document" as const },
  ];
  page.notify("Fetch.enable", { patterns });
}

const isOurs = (address: string) => address.startsWith(`${PAGE_ORIGIN}/`) || address.startsWith(LOCAL_ASSET_SCHEME);

async function answer(request: Protocol.Network.Request, rules: RequestRules) {
  let response: PageResponse;
  try {
    const { url, method, headers } = request;
    response = await rules.answerRequest({ url, method, headers });
    const size = Buffer.byteLength(response.body ?? "");
    if (size > MAX_RESPONSE_BYTES) throw new Error(`the answer has ${size} bytes, more than a page can take`);
  } catch (error) {
    rules.log(`${request.url}: ${(error as Error).message}`);
    response = { status: 500 };
  }
  return {
    responseCode: response.status,
    responseHeaders: Object.entries(response.headers ?? {}).map(([name, value]) => ({ name, value })),
    encodedBody: response.encodedBody ?? Buffer.from(Buffer.from(response.body ?? "").toString("base64")),
  };
}
