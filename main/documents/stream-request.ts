import { once } from "node:events";
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from "node:http";
import { kindOf } from "../../bridge/error-kinds.ts";
import { sshManager } from "../ssh/manager.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { getMime } from "./content-types.ts";
import { mediaPage } from "./media-page.ts";
import { acceptStreamToken } from "./stream-tokens.ts";

/** Both offsets are inclusive. */
interface ByteRange {
  start: number;
  end: number;
}

/**
 * Answers `/stream/<session id>?path=…&token=…` with the remote file or one byte range of it, and `/view/…` with an
 * HTML page that displays the file.
 */
export async function answerStreamRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
  // The browser's cache is on the local disk, unencrypted, and outlives the program.
  response.setHeader("Cache-Control", "no-store");
  const refuse = (status: number, text: string, headers = {}) => void response.writeHead(status, headers).end(text);
  if (request.method !== "GET" && request.method !== "HEAD") {
    return refuse(405, "Method Not Allowed", { Allow: "GET, HEAD" });
  }
  const [, view, sessionId, search] = /^\/(stream|view)\/([^/?]+)(\?.*)?$/.exec(request.url ?? "") ?? [];
  if (!sessionId) return refuse(404, "Not Found");
  const query = new URLSearchParams(search);
  if (!acceptStreamToken(query.get("token") ?? "", sessionId)) return refuse(403, "Forbidden");
  const path = query.get("path");
  if (!path) return refuse(400, "Missing path");
  if (view === "view") {
    const page = mediaPage(path);
    return page ? void response.writeHead(200, page.headers).end(page.body) : refuse(404, "Not Found");
  }
  if (!sshManager.isConnected(sessionId)) return refuse(503, "SSH not connected");

  const clientGone = new AbortController();
  response.on("close", () => clientGone.abort());
  try {
    const { isFile, size } = await sshManager.sftpStat(sessionId, path);
    if (!isFile) return refuse(400, "Not a file");
    if (!Number.isSafeInteger(size) || size < 0) return refuse(500, "");
    const range = writeHead(request, response, path, size);
    if (range) await sendRange(response, sessionId, path, range, clientGone.signal);
    response.end();
  } catch (error) {
    if (clientGone.signal.aborted) return;
    debugLog("stream", messageOf(error));
    // Once the headers have been sent, only a closed connection tells the client that the body is incomplete.
    if (response.headersSent) response.destroy();
    else refuse(kindOf(error) === "not-found" ? 404 : 500, "");
  }
}

/** Parses a Range header. Only a single range is supported. */
function parseByteRange(header: string, size: number): ByteRange | undefined {
  const [, first, second] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (size <= 0 || (!first && !second)) return undefined;
  if (![first, second].every((digits) => Number.isSafeInteger(Number(digits)))) return undefined;
  const last = size - 1;
  const start = first ? Number(first) : Math.max(0, size - Number(second));
  const end = first && second ? Math.min(Number(second), last) : last;
  return start <= end ? { start, end } : undefined;
}

/** Sends the status and headers. Returns the range of bytes to send as the body, if any. */
function writeHead(request: IncomingMessage, response: ServerResponse, path: string, size: number) {
  const headers = { ...contentHeaders(request, path), "Accept-Ranges": "bytes" };
  const isHead = request.method === "HEAD";
  if (isHead || request.headers.range === undefined) {
    response.writeHead(200, { ...headers, "Content-Length": size });
    return isHead || size === 0 ? undefined : { start: 0, end: size - 1 };
  }
  const range = parseByteRange(request.headers.range, size);
  if (range) {
    const { start, end } = range;
    const extent = { "Content-Range": `bytes ${start}-${end}/${size}`, "Content-Length": end - start + 1 };
    response.writeHead(206, { ...headers, ...extent });
  } else {
    response.writeHead(416, { "Content-Range": `bytes */${size}` });
  }
  return range;
}

/**
 * A remote file must never run as a web page, because its scripts could read the token in the page's URL. The browser's
 * PDF viewer does not start in a sandbox. Files requested by a frame are therefore always declared as PDF, and
 * everything else is sandboxed.
 */
function contentHeaders(request: IncomingMessage, path: string): OutgoingHttpHeaders {
  const type = request.headers["sec-fetch-dest"] === "iframe" ? "application/pdf" : getMime(path);
  return {
    "Content-Type": type,
    "X-Content-Type-Options": "nosniff",
    "Referrer-Policy": "no-referrer",
    ...(type !== "application/pdf" && { "Content-Security-Policy": "sandbox" }),
  };
}

/** Reading from the server pauses while the client is not ready for more data. */
function sendRange(response: ServerResponse, sessionId: string, path: string, range: ByteRange, signal: AbortSignal) {
  return sshManager.sftpReadRange(sessionId, path, range.start, range.end, {
    onData: (bytes) => response.write(bytes),
    waitForDrain: () => once(response, "drain", { signal }),
    signal,
  });
}
