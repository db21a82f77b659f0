import { create } from "zustand";
import type { StreamPortInfo } from "../../../bridge/records/transfers.ts";
import { getActiveSessionId } from "../../remote-fs/active-session.ts";
import { logFailure } from "../../state/page-log.ts";

export interface PreviewTarget {
  path: string;
  name: string;
}

export interface Preview extends PreviewTarget {
  sessionId: string;
  stream: StreamPortInfo;
}

/** The one preview of the window. */
export const usePreviewStore = create<{ preview: Preview | null }>(() => ({ preview: null }));

let latestRequest = 0;

/** Shows a file of the active session. A token lives for an hour only, so each file gets a new one. */
export async function openPreview({ path, name }: PreviewTarget): Promise<void> {
  const sessionId = getActiveSessionId();
  if (!sessionId) return;
  const request = ++latestRequest;
  const stream = await window.zyravik.system.getStreamPort(sessionId).catch((error) => {
    logFailure("preview", error);
    return usePreviewStore.getState().preview?.stream;
  });
  if (stream && request === latestRequest) usePreviewStore.setState({ preview: { sessionId, path, name, stream } });
}

export function closePreview(): void {
  latestRequest++;
  usePreviewStore.setState({ preview: null });
}

/**
 * The address of the file itself, or of a page that shows it. Each preview has a host name of its own, so that the
 * browser gives it a process of its own.
 */
export function frameAddress({ sessionId, path, stream }: Preview, view: "stream" | "view"): string {
  const origin = `http://preview-${stream.token.slice(0, 16)}.localhost:${stream.port}`;
  return `${origin}/${view}/${sessionId}?path=${encodeURIComponent(path)}&token=${stream.token}`;
}
