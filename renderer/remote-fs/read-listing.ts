import { errorOfKind } from "../../bridge/error-kinds.ts";
import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { generateId } from "../state/generate-id.ts";

/** Brings the entries of a directory as they arrive, so that a large one holds up neither the window nor the core. */
export async function readListing(
  sessionId: string,
  path: string,
  onEntries: (entries: RemoteFileEntry[]) => unknown,
  signal?: AbortSignal,
): Promise<void> {
  const { sftp } = window.zyravik;
  const requestId = generateId();
  const cancel = () => sftp.cancelListDirStream(sessionId, requestId);
  signal?.addEventListener("abort", cancel);
  try {
    const answer = await sftp.listDirStream(sessionId, path, requestId, onEntries);
    if (!answer.ok) throw errorOfKind(answer.errorCode === "not_found" ? "not-found" : undefined, answer.error);
  } finally {
    signal?.removeEventListener("abort", cancel);
  }
}

export async function readWholeListing(sessionId: string, path: string): Promise<RemoteFileEntry[]> {
  const batches: RemoteFileEntry[][] = [];
  await readListing(sessionId, path, (entries) => batches.push(entries));
  return batches.flat();
}
