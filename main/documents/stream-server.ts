import { once } from "node:events";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { http } from "../utils/http.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { answerStreamRequest } from "./stream-request.ts";
import { revokeStreamTokens } from "./stream-tokens.ts";

let server: Server | undefined;

/**
 * Starts the server that provides remote files to the previews. If it cannot listen, the application runs without
 * previews.
 */
export async function startStreamServer(): Promise<number> {
  const starting = http.createServer((request, response) => void answerStreamRequest(request, response));
  starting.on("error", (error) => debugLog("stream", messageOf(error)));
  try {
    await once(starting.listen(0, "127.0.0.1"), "listening");
    server = starting;
  } catch {
    // The "error" listener has logged the failure.
  }
  return getStreamPort();
}

export function stopStreamServer(): void {
  server?.close().closeAllConnections();
  server = undefined;
  revokeStreamTokens();
}

/** The server's port, or 0 while it is not running. */
export const getStreamPort = (): number => (server?.address() as AddressInfo | undefined)?.port ?? 0;
