import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import https from "node:https";
import { errorOfKind } from "../../bridge/error-kinds.ts";
import { type ProxySettings, readSystemProxy } from "../../desktop/system-proxy.ts";

/** Not imported, because an import would also load the client behind `fetch`, and delay the start of the core. */
export const http = process.getBuiltinModule("node:http");

const DEFAULT_MAX_BYTES = 1024 * 1024;
const LOOPBACK_HOSTS = "localhost,127.0.0.1,::1,[::1]";

export interface HttpOptions {
  method?: "GET" | "POST";
  headers?: Record<string, string>;
  body?: string;
  /** If it is missing, the connection is direct. */
  proxy?: ProxySettings;
  /** The time limit for the whole request, including the response body. Fails with the kind "timeout". */
  timeoutMs?: number;
  /** The maximum time without any data, which also applies to connecting. Fails with the kind "timeout". */
  idleTimeoutMs?: number;
  /** The maximum size of the response body, 1 MiB by default. Fails with the kind "too-large". */
  maxBytes?: number;
  /** Aborts the request, which then fails with the signal's reason. */
  signal?: AbortSignal;
}

export interface HttpResponse<Body> {
  status: number;
  headers: IncomingHttpHeaders;
  body: Body;
}

/**
 * Sends a request and returns the response body as UTF-8 text. Error statuses do not throw, and redirects are not
 * followed.
 */
export function fetchText(address: string | URL, options: HttpOptions = {}): Promise<HttpResponse<string>> {
  return request(address, options, async (response) => ({
    ...response,
    body: Buffer.concat(await Array.fromAsync(response.body)).toString("utf8"),
  }));
}

export async function fetchWithSystemProxy(
  address: string | URL,
  options: HttpOptions = {},
): Promise<HttpResponse<string>> {
  systemProxy ??= readSystemProxy();
  return fetchText(address, { ...options, proxy: await systemProxy });
}

let systemProxy: Promise<ProxySettings> | undefined;

/** Makes the next request read the system's proxy settings again. */
export function reloadSystemProxy(): void {
  systemProxy = undefined;
}

/**
 * Sends a request and passes the response to `read`, which can process the body as it arrives. The connection is closed
 * when `read` has finished.
 */
export async function request<Result>(
  address: string | URL,
  { method, headers, body, proxy, timeoutMs, idleTimeoutMs, maxBytes = DEFAULT_MAX_BYTES, signal }: HttpOptions,
  read: (response: HttpResponse<AsyncIterable<Buffer>>) => Promise<Result>,
): Promise<Result> {
  signal?.throwIfAborted();
  const url = new URL(address);
  const client = url.protocol === "http:" ? http : https;
  // Each request has its own agent, because the global agent would use the same proxy for all requests.
  const agent = new client.Agent({ proxyEnv: proxy && toProxyEnvironment(proxy) });
  const outgoing = client.request(url, { method, headers, agent });

  const { promise: answered, resolve, reject } = Promise.withResolvers<IncomingMessage>();
  let incoming: IncomingMessage | undefined;
  const fail = (error: Error) => (incoming ? incoming.destroy(error) : reject(error));
  const abort = () => fail(signal?.reason);
  const startTimer = (delayMs?: number) =>
    delayMs === undefined ? undefined : setTimeout(() => fail(errorOfKind("timeout", "Request timed out")), delayMs);
  const [totalTimer, idleTimer] = [startTimer(timeoutMs), startTimer(idleTimeoutMs)];
  signal?.addEventListener("abort", abort);

  async function* limited(pieces: AsyncIterable<Buffer>) {
    let receivedBytes = 0;
    idleTimer?.refresh();
    for await (const piece of pieces) {
      idleTimer?.refresh();
      receivedBytes += piece.length;
      if (receivedBytes > maxBytes) throw errorOfKind("too-large", `The answer exceeds ${maxBytes} bytes`);
      yield piece;
    }
  }

  try {
    // If every address of a host fails, the AggregateError has no message, so its first error is reported.
    outgoing.on("error", (error) => reject(error instanceof AggregateError ? error.errors[0] : error));
    outgoing.on("response", resolve).end(body);
    incoming = await answered;
    incoming.on("error", () => {}); // the reader of the body receives the error
    return await read({ status: incoming.statusCode ?? 0, headers: incoming.headers, body: limited(incoming) });
  } finally {
    clearTimeout(totalTimer);
    clearTimeout(idleTimer);
    signal?.removeEventListener("abort", abort);
    outgoing.destroy();
    agent.destroy();
  }
}

function toProxyEnvironment({ http_proxy, https_proxy, no_proxy }: ProxySettings) {
  const withScheme = (proxy?: string) => (proxy && !proxy.includes("://") ? `http://${proxy}` : proxy);
  return {
    http_proxy: withScheme(http_proxy),
    https_proxy: withScheme(https_proxy),
    no_proxy: no_proxy === "*" ? "*" : [LOOPBACK_HOSTS, no_proxy].filter(Boolean).join(","),
  };
}
