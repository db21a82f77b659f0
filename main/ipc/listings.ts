import { sftpListStreamAccess, sftpSearchAccess } from "./access.ts";
import { onDocumentGone } from "./pages.ts";

/** Cancels directory listings and searches that are running on a session. */
export interface ListingCanceller {
  cancelListDirStream(sessionId: string, requestId: string): void;
  cancelSearch(sessionId: string, requestId: string): void;
}

let canceller: ListingCanceller | undefined;

export function setListingCanceller(service: ListingCanceller): void {
  canceller = service;
}

/** Cancels the listings and searches of a session's previous page when the session moves to another page. */
export function cancelSftpListStreamsForSessionOwner(sessionId: string, windowId: number): void {
  const listings = sftpListStreamAccess.takeForSessionOwner(sessionId, windowId);
  for (const requestId of listings) canceller?.cancelListDirStream(sessionId, requestId);
  const searches = sftpSearchAccess.takeForSessionOwner(sessionId, windowId);
  for (const requestId of searches) canceller?.cancelSearch(sessionId, requestId);
}

onDocumentGone((windowId) => {
  const listings = sftpListStreamAccess.takeForWindow(windowId);
  for (const { sessionId, requestId } of listings) canceller?.cancelListDirStream(sessionId, requestId);
  const searches = sftpSearchAccess.takeForWindow(windowId);
  for (const { sessionId, requestId } of searches) canceller?.cancelSearch(sessionId, requestId);
});
