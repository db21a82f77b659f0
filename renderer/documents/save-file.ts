import { create } from "zustand";
import { kindOf } from "../../bridge/error-kinds.ts";
import { errorMessage } from "../state/error-message.ts";
import { withMember, withoutKey } from "../state/map-updates.ts";
import { notify, notifyFailure, removeNotice } from "../state/notify.ts";
import { t } from "../texts/index.ts";
import { getDirtyDocuments, getDocument, updateDocument } from "./document-store.ts";
import { withLineEnds } from "./line-ends.ts";
import { readDocument } from "./open-file.ts";
import { asOriginal, type RemoteDocument } from "./remote-document.ts";

interface SaveFailure {
  error: string;
  /** The server's file is no longer the one that was opened, or is gone. */
  cause?: "changed" | "not-found";
}

/** Why the last save of a document failed, until it is saved. */
export const useSaveFailures = create<{ failures: ReadonlyMap<string, SaveFailure> }>(() => ({ failures: new Map() }));

const noticeKey = (id: string): string => `save:${id}`;

function noteFailure(id: string, failure?: SaveFailure): void {
  // It tells of the save before.
  removeNotice(noticeKey(id));
  useSaveFailures.setState(({ failures }) => ({
    failures: failure ? new Map(failures).set(id, failure) : withoutKey(failures, id),
  }));
}

interface Save {
  /** The text that is being saved. */
  content: string | undefined;
  done: Promise<void>;
}

type Saves = ReadonlyMap<string, Save>;

/** The running saves, by document. */
export const useSavesInFlight = create<{ saves: Saves }>(() => ({ saves: new Map() }));
const savesInFlight = (): Saves => useSavesInFlight.getState().saves;

/**
 * Saves a document that is modified; the caller shows a failure. What is typed meanwhile stays modified. `overwrites`
 * is for a user who knows that the file has changed on the server.
 */
export async function saveRemoteDocument(id: string, { overwrites = false } = {}): Promise<void> {
  // While another save is in flight, this one would carry the old version number, and be refused as if somebody else
  // had changed the file.
  while (savesInFlight().has(id)) await waitForSave(id);
  const content = getDocument(id)?.content;
  const done = write(id, overwrites).finally(() =>
    useSavesInFlight.setState(({ saves }) => ({ saves: withoutKey(saves, id) })),
  );
  useSavesInFlight.setState(({ saves }) => ({ saves: new Map(saves).set(id, { content, done }) }));
  await done;
}

/** Whether it succeeds or not. */
export const waitForSave = (id: string): Promise<unknown> => Promise.allSettled([savesInFlight().get(id)?.done]);

/** Returns the documents of these sessions, or of all, that are being saved. */
export const getSavingDocuments = (sessionIds?: readonly string[]): RemoteDocument[] =>
  [...savesInFlight().keys()]
    .flatMap((id) => getDocument(id) ?? [])
    .filter(({ sessionId }) => sessionIds?.includes(sessionId) ?? true);

/** The session's documents that are being saved as they are now. */
export const documentsInSaving = (sessionId: string): string[] =>
  getSavingDocuments([sessionId]).flatMap(({ id, content }) =>
    savesInFlight().get(id)?.content === content ? [id] : [],
  );

/** A server that does not answer must not hold up a tab that moves. */
const SAVES_TIMEOUT_MS = 3000;

/** Completes when no save of the session is in flight, or after a few seconds. */
export async function waitForSaves(sessionId: string): Promise<void> {
  const saves = getSavingDocuments([sessionId]).map(({ id }) => waitForSave(id));
  if (saves.length === 0) return;
  await Promise.race([Promise.all(saves), new Promise((resolve) => setTimeout(resolve, SAVES_TIMEOUT_MS))]);
}

/** Returns whether the save succeeded. The user is told of a failure. */
export async function saveFile(id: string, options?: { overwrites: boolean }): Promise<boolean> {
  try {
    await saveRemoteDocument(id, options);
    noteFailure(id);
    return true;
  } catch (error) {
    // The tab has moved on, and the page that has it saves the document once more.
    const document = getDocument(id);
    if (!document) return false;
    const kind = kindOf(error);
    const isKnown = kind === "changed" || kind === "not-found";
    noteFailure(id, { error: errorMessage(error), ...(isKnown && { cause: kind }) });
    const { filename: name, sessionId } = document;
    notify("error", t("sftp.saveNamedFileFailed", { name, error: errorMessage(error) }), sessionId, noticeKey(id));
    return false;
  }
}

export const overwriteFile = (id: string): Promise<boolean> => saveFile(id, { overwrites: true });

/** The documents whose text is about to be replaced by the server's. */
export const useReloadsInFlight = create<{ ids: ReadonlySet<string> }>(() => ({ ids: new Set() }));

const setReloading = (id: string, isReloading: boolean): void =>
  useReloadsInFlight.setState(({ ids }) => ({ ids: withMember(ids, id, isReloading) }));

/** Gives up the user's text for what the server has. */
export async function loadFromServer(id: string): Promise<void> {
  setReloading(id, true);
  try {
    await readDocument(id);
    noteFailure(id);
  } catch (error) {
    notifyFailure("sftp.openFailed", error);
  } finally {
    setReloading(id, false);
  }
}

/** Every modified document of the window, of whichever session. */
export async function saveAllFiles(): Promise<void> {
  for (const { id } of getDirtyDocuments()) await saveFile(id);
}

async function write(id: string, overwrites: boolean): Promise<void> {
  const document = getDocument(id);
  if (!document?.modified) return;
  const { sessionId, remotePath, filename, content, encoding, bom, lineEnding, lineEnds } = document;
  if (document.readOnly) throw new Error(t("remoteDocument.readOnlySave", { filename }));
  const { version: lastVersion } = document;
  const expectedVersion = overwrites ? undefined : lastVersion;
  const text = lineEnds === undefined ? { content, lineEnding } : { content: await withLineEnds(content, lineEnds) };
  const request = { ...text, encoding, bom, expectedVersion, mode: lastVersion?.mode };
  const version = await window.zyravik.sftp.writeDocument(sessionId, remotePath, request);
  updateDocument(id, { ...asOriginal(document), version });
}
