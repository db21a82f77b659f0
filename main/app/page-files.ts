import fs from "node:fs/promises";
import path from "node:path";
import { installation } from "../../desktop/installation.ts";
import type { PageRequest, PageResponse } from "../../desktop/types.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { developmentVariable } from "../utils/places.ts";

const PAGE_DIR = path.join(installation.applicationDirectory, "dist", "renderer");
const DEV_SERVER_PROBE_MS = 1500;

const CONTENT_TYPES = new Map([
  [".html", "text/html; charset=utf-8"],
  [".js", "text/javascript; charset=utf-8"],
  [".css", "text/css; charset=utf-8"],
  [".json", "application/json"],
  [".map", "application/json"],
  [".svg", "image/svg+xml"],
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".webp", "image/webp"],
  [".woff", "font/woff"],
  [".woff2", "font/woff2"],
  [".mp3", "audio/mpeg"],
  [".ogg", "audio/ogg"],
  [".wav", "audio/wav"],
  [".wasm", "application/wasm"],
]);

/**
 * Returns the content security policy of a page. Remote files come from the stream server on this computer and may be
 * shown only in frames. Each frame uses a host name of its own, so the browser gives it a separate process, and a file
 * that keeps it busy does not block the page. Without a stream server, the port is 0.
 */
function contentSecurityPolicy(streamPort: number): string {
  const streamOrigin = streamPort > 0 ? `http://*.localhost:${streamPort}` : "";
  return [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    "worker-src 'self' blob:",
    "img-src 'self' data: blob: zyravik-local:",
    "media-src 'self'",
    "font-src 'self' data:",
    "connect-src 'self'",
    `frame-src 'self' ${streamOrigin}`,
    "object-src 'none'",
  ]
    .map((directive) => `${directive};`)
    .join(" ");
}

/**
 * The files that every page loads first, in base64, by path. They cannot become outdated, because their names change
 * with their content.
 */
const startFiles = new Map<string, Uint8Array>();

/**
 * Reads and encodes these files before the first page requests them. Encoding the script takes as long as sending it.
 */
export async function prepareStartFiles(): Promise<void> {
  try {
    const html = await fs.readFile(path.join(PAGE_DIR, "index.html"), "utf8");
    for (const [, address = ""] of html.matchAll(/(?:src|href)="(\/assets\/[^"]+)"/g)) {
      const file = path.join(PAGE_DIR, address);
      startFiles.set(file, Buffer.from(await fs.readFile(file, "base64")));
    }
  } catch (error) {
    debugLog("window", messageOf(error)); // the window reports missing files when its page requests them
  }
}

/** Answers a page's request for one of its own files. */
export async function answerFileRequest({ url }: PageRequest, streamPort: number): Promise<PageResponse> {
  const { pathname, search } = new URL(url);
  if (devServer) return answerFromDevServer(devServer, pathname + search);
  const headers = { "Content-Security-Policy": contentSecurityPolicy(streamPort) };
  try {
    const file = path.join(PAGE_DIR, pathname === "/" ? "index.html" : decodeURIComponent(pathname));
    const contentType = CONTENT_TYPES.get(path.extname(file));
    if (!contentType || !file.startsWith(PAGE_DIR + path.sep)) return { status: 404, headers };
    const encodedBody = startFiles.get(file);
    const content = encodedBody ? { encodedBody } : { body: await fs.readFile(file) };
    return { status: 200, headers: { ...headers, "Content-Type": contentType }, ...content };
  } catch {
    return { status: 404, headers };
  }
}

/** The development server, if it is used instead of the built page. It reloads the page when source files change. */
let devServer: URL | undefined;

export async function probeDevServer(): Promise<void> {
  const address = developmentVariable("ZYRAVIK_DEV_SERVER_URL");
  if (!address) return;
  const response = await fetch(address, { method: "HEAD", signal: AbortSignal.timeout(DEV_SERVER_PROBE_MS) }).catch(
    () => undefined,
  );
  if (response && response.status < 500) devServer = new URL(address);
  else await warnFallbackBuildFreshness(address);
}

async function warnFallbackBuildFreshness(address: string) {
  debugLog("window", `dev server 不可达（${address}），回退本地构建产物`);
  const page = path.join(PAGE_DIR, "index.html");
  try {
    const { mtime } = await fs.stat(page);
    const minutes = Math.round((Date.now() - mtime.getTime()) / 60_000);
    console.error(`[Zyravik] dev server 不可达，已回退本地构建产物：${page}`);
    console.error(`构建于 ${mtime.toLocaleString()}（约 ${minutes} 分钟前）；如已过时，请重新构建页面并重启。`);
    debugLog("window", `回退产物构建于 ${mtime.toLocaleString()}（约 ${minutes} 分钟前）`);
  } catch (error) {
    debugLog("window", `回退产物不可读（${page}）：${(error as Error).message}`);
  }
}

/** There is no content security policy here, because the development server adds scripts of its own to the page. */
async function answerFromDevServer(server: URL, address: string): Promise<PageResponse> {
  try {
    const response = await fetch(new URL(address, server), { headers: { Accept: "*/*" } });
    const contentType = response.headers.get("Content-Type") ?? "application/octet-stream";
    return { status: response.status, headers: { "Content-Type": contentType }, body: await response.bytes() };
  } catch {
    return { status: 502 };
  }
}
