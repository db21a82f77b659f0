import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { writeFile } from "node:fs/promises";
import { coreFailure, kindOf } from "../../bridge/error-kinds.ts";
import { request } from "../utils/http.ts";
import { requireHttpsUrl } from "./manifest.ts";

const MAX_REDIRECTS = 5;
const REDIRECT_STATUSES = [301, 302, 307, 308];
const LIMITS = { idleTimeoutMs: 30_000, maxBytes: Number.POSITIVE_INFINITY };

type ProgressListener = (percent: number) => void;

/** Downloads a file to disk over HTTPS. After a failure, the caller must remove the incomplete file. */
export async function downloadFile(address: string, destination: string, onProgress: ProgressListener): Promise<void> {
  let url = requireHttpsUrl(address);
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const location = await request(url, LIMITS, async ({ status, headers, body }) => {
      if (REDIRECT_STATUSES.includes(status) && headers.location) return headers.location;
      if (status !== 200) throw new Error(`HTTP ${status}`);
      await writeFile(destination, withProgress(body, Number(headers["content-length"]), onProgress));
      return null;
    }).catch((cause) => {
      throw kindOf(cause) === "timeout" ? coreFailure("下载超时", { cause }) : cause;
    });
    if (location === null) return;
    url = requireHttpsUrl(new URL(location, url));
  }
  throw coreFailure("更新下载重定向过多");
}

async function* withProgress(pieces: AsyncIterable<Buffer>, totalBytes: number, onProgress: ProgressListener) {
  let receivedBytes = 0;
  for await (const piece of pieces) {
    yield piece;
    receivedBytes += piece.length;
    if (totalBytes > 0) onProgress(Math.min(100, (receivedBytes / totalBytes) * 100));
  }
}

export async function sha256File(file: string): Promise<string> {
  const hash = createHash("sha256");
  for await (const piece of createReadStream(file, { highWaterMark: 1024 * 1024 })) hash.update(piece);
  return hash.digest("hex");
}
