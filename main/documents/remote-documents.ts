import { createHash } from "node:crypto";
import { coreFailure } from "../../bridge/error-kinds.ts";
import type {
  RemoteDocumentContent,
  RemoteDocumentVersion,
  RemoteDocumentWrite,
  SeenTarget,
} from "../../bridge/records/transfers.ts";
import {
  isSftpPathNotFoundError,
  isSftpPermissionError,
  mayOverwrite,
  requireRemotePathInfo,
} from "../sftp/path-info.ts";
import {
  copyAttributes,
  keyOnServer,
  placeOnServer,
  replacedFilesRemoved,
  showRemarkOf,
} from "../sftp/remote-changes.ts";
import { stagingFile } from "../sftp/remote-cleanup.ts";
import { runStaged } from "../sftp/staged-operation.ts";
import { createRemoteStagingPath, PRIVATE_STAGING_MODE, stagingName } from "../sftp/staging.ts";
import { sshManager } from "../ssh/manager.ts";
import type { SftpAttrs } from "../ssh/protocol.ts";
import { sessionScope } from "../ssh/scopes.ts";
import { KeyedQueues } from "../utils/serial-queue.ts";
import { unlessMissing } from "../utils/unless-missing.ts";
import {
  assertNoUndecodedBytes,
  decodeRemoteDocument,
  encodeRemoteDocument,
  hasReplacementCharacter,
} from "./encodings.ts";

const MAX_REMOTE_DOCUMENT_BYTES = 16 * 1024 * 1024;
const tooLargeToOpen = () => coreFailure("文件过大，编辑器最多打开 16 MB");

export async function readDocument(sessionId: string, path: string, hint?: string): Promise<RemoteDocumentContent> {
  const { bytes, version } = await readRemoteDocumentBytes(sessionId, path);
  return { ...(await decodeRemoteDocument(bytes, hint || encodingOf(sessionId))), version };
}

/**
 * With `expectedVersion`, the file is replaced only if it has not changed since that version. A file that is gone gets
 * `mode` when it is created again.
 */
export async function writeDocument(
  sessionId: string,
  path: string,
  { content, encoding, bom, lineEnding, expectedVersion, mode }: RemoteDocumentWrite,
): Promise<RemoteDocumentVersion> {
  const bytes = await encodeRemoteDocument(content, encoding, bom, lineEnding);
  const saves = savesOf(sessionId);
  const readExpected = async () =>
    expectedVersion && (await readUnchanged(sessionId, path, expectedVersion, saves.get(path)));
  // Before the text is sent, which may take long.
  if (hasReplacementCharacter(content)) {
    const original = (await readExpected()) ?? (await unlessMissing(readRemoteDocumentBytes(sessionId, path)));
    const encodings = { savedAs: encoding, hint: encodingOf(sessionId) };
    if (original) await assertNoUndecodedBytes(content, original.bytes, encodings);
  }
  const check = async () => {
    const original = await readExpected();
    saves.set(path, (saves.get(path) ?? new Set()).add(digestOf(bytes)));
    return original?.seen;
  };
  const version = await writeRemoteBufferAtomically(sessionId, path, bytes, { check, mode });
  saves.set(path, new Set([digestOf(bytes)]));
  return version;
}

/**
 * The last version that was saved, and those that saves were about to write since, by session and path. The page may not
 * have heard of them, because the link was lost or the tab has moved, and the next save must not report the user's own
 * text as a change by someone else.
 */
const ownSaves = new Map<string, Map<string, Set<string>>>();

function savesOf(sessionId: string): Map<string, Set<string>> {
  const known = ownSaves.get(sessionId);
  if (known) return known;
  const saves = new Map<string, Set<string>>();
  ownSaves.set(sessionId, saves);
  sessionScope(sessionId).defer(() => ownSaves.delete(sessionId));
  return saves;
}

export const readFile = async (sessionId: string, path: string): Promise<string> =>
  (await readRemoteDocumentBytes(sessionId, path)).bytes.toString("utf8");

export async function writeFile(sessionId: string, path: string, text: string, mustBeNew = false): Promise<void> {
  await writeRemoteBufferAtomically(sessionId, path, Buffer.from(text, "utf8"), { mustBeNew });
}

async function readRemoteDocumentBytes(sessionId: string, path: string) {
  const { size, mtime, mode, isFile } = await sshManager.sftpStat(sessionId, path);
  // Opening a pipe would block the server's SFTP process, and a save would replace a device with a file.
  if (mode !== 0 && !isFile) throw coreFailure("不是普通文件，无法打开");
  if (size > MAX_REMOTE_DOCUMENT_BYTES) throw tooLargeToOpen();
  // The file may have grown, or its reported size may be wrong. If it were cut off at the limit, the next save would
  // overwrite it with the incomplete text.
  const bytes = await sshManager.sftpReadFileBuffer(sessionId, path, MAX_REMOTE_DOCUMENT_BYTES + 1);
  if (bytes.length > MAX_REMOTE_DOCUMENT_BYTES) throw tooLargeToOpen();
  // Files in /proc are reported with the size 0.
  return { bytes, version: createRemoteDocumentVersion(bytes, { mtime, mode }), seen: { size, mtime } };
}

async function readUnchanged(
  sessionId: string,
  path: string,
  expected: RemoteDocumentVersion,
  saved: Set<string> | undefined,
): Promise<{ bytes: Buffer; seen: SeenTarget }> {
  const { bytes, version, seen } = await readRemoteDocumentBytes(sessionId, path).catch((cause) => {
    throw isSftpPathNotFoundError(cause)
      ? coreFailure("远程文件已被删除，拒绝覆盖", { kind: "not-found", cause })
      : cause;
  });
  if (!sameRemoteDocumentVersion(version, expected) && !saved?.has(version.sha256)) {
    throw coreFailure("远程文件自打开后已发生变化，拒绝覆盖", { kind: "changed" });
  }
  return { bytes, seen };
}

/**
 * Of each file, only one save at a time looks at it and replaces it. By its size and time alone, nobody could tell it
 * from what another window has saved in the same second.
 */
const replacing = new KeyedQueues();

/**
 * `check` can reject the save by throwing, and returns what it has seen of the old file. It runs after the upload, so
 * that little can happen between it and the rename.
 */
async function writeRemoteBufferAtomically(
  sessionId: string,
  openedPath: string,
  bytes: Buffer,
  {
    check,
    mode,
    mustBeNew = false,
  }: { check?: () => Promise<SeenTarget | undefined>; mode?: number | undefined; mustBeNew?: boolean },
): Promise<RemoteDocumentVersion> {
  if (bytes.length > MAX_REMOTE_DOCUMENT_BYTES) throw coreFailure("文件过大，编辑器最多保存 16 MB");
  const { path, isNew } = mustBeNew ? { path: openedPath, isNew: true } : await findFile(sessionId, openedPath);
  let isStaged = false;
  const save = (stagingPath: string, isBeside = true) =>
    runStaged(sessionId, stagingFile({ sessionId }, { staging: stagingPath }), async () => {
      await sshManager.sftpWriteFileBuffer(
        sessionId,
        stagingPath,
        bytes,
        isNew && mode === undefined ? undefined : PRIVATE_STAGING_MODE,
      );
      isStaged = true;
      if (isNew && mode !== undefined) await sshManager.sftpChmod(sessionId, stagingPath, mode);
      const checkBoth = async () => {
        const [{ size }, seen] = await Promise.all([sshManager.sftpStat(sessionId, stagingPath), check?.()]);
        if (size === bytes.length) return seen;
        throw coreFailure("保存后大小校验失败: expected {}, got {}", { values: [bytes.length, size] });
      };
      await replacing.run(keyOnServer(sessionId, path), async () => {
        // Both take about as long. The command would create the staging file again if that were removed meanwhile.
        const attributesCopied = isNew || !isBeside ? undefined : copyAttributes(sessionId, path, stagingPath);
        const [checked] = await Promise.allSettled([checkBoth(), attributesCopied]);
        if (checked.status === "rejected") throw checked.reason;
        const seen = checked.value;
        // What somebody writes after the check stays beside the new file.
        await showRemarkOf(
          sessionId,
          placeOnServer(sessionId, stagingPath, path, isNew ? null : seen, { attributesCopied }),
        );
      });
      // Ask for the modification time again: it is new if the content of the old file was overwritten.
      const [attributes] = await Promise.all([sshManager.sftpStat(sessionId, path), replacedFilesRemoved(sessionId)]);
      return createRemoteDocumentVersion(bytes, attributes);
    });
  try {
    return await save(createRemoteStagingPath(path, "editor"));
  } catch (error) {
    if (isNew || isStaged) throw error;
    const { size } = await sshManager.sftpLstat(sessionId, path);
    if (!mayOverwrite(error, size, bytes.length)) throw error;
    // The user may write to the file, but not create files in its directory, or the disk is full.
    return save(stagingName("editor"), false).catch((refusal) => {
      throw isSftpPermissionError(refusal) ? error : refusal;
    });
  }
}

/** Settings are often opened through a link, as where a site is enabled. They are saved in the file that it leads to. */
async function findFile(sessionId: string, openedPath: string): Promise<{ path: string; isNew: boolean }> {
  const { kind } = await requireRemotePathInfo(sessionId, openedPath);
  if (kind !== "symlink") return { path: openedPath, isNew: kind === "missing" };
  const path = await sshManager.sftpRealpath(sessionId, openedPath);
  return { path, isNew: (await requireRemotePathInfo(sessionId, path)).kind === "missing" };
}

const encodingOf = (sessionId: string) => sshManager.getConnectionConfig(sessionId)?.encoding;

const createRemoteDocumentVersion = (
  bytes: Buffer,
  { mtime, mode }: Pick<SftpAttrs, "mtime" | "mode">,
): RemoteDocumentVersion => ({
  size: bytes.length,
  mtime,
  // Some servers tell no mode.
  ...(mode !== 0 && { mode: mode & 0o777 }),
  sha256: digestOf(bytes),
});

const digestOf = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");

const sameRemoteDocumentVersion = (one: RemoteDocumentVersion, other: RemoteDocumentVersion) =>
  one.size === other.size && one.mtime === other.mtime && one.sha256 === other.sha256;
