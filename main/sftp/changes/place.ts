import path from "node:path/posix";
import { kindOf } from "../../../bridge/error-kinds.ts";
import type { FileVersion, SeenTarget } from "../../../bridge/records/transfers.ts";
import { sshManager } from "../../ssh/manager.ts";
import type { Uploaded } from "../../ssh/protocol.ts";
import { isSftpPathNotFoundError, isSftpPermissionError } from "../path-info.ts";
import { copyAttributes } from "./attributes.ts";
import { renameIfFree } from "./free-name.ts";
import { lookAt, Replacement } from "./replaced-file.ts";
import { rewriteRemoteFile } from "./rewrite.ts";

interface Known extends Uploaded {
  /** What the user has agreed to replace, if it is not whatever lies there now. */
  seen?: FileVersion | undefined;
  /** What `mayHaveAttributes` says about a folder that the replaced file is in. */
  hasAttributes?: Promise<boolean> | undefined;
  /** What `copyAttributes` returns, if it has been called already. */
  attributesCopied?: Promise<boolean> | undefined;
}

/** Gives a finished staging file its name. May return a sentence for the user. */
export async function placeOnServer(
  sessionId: string,
  stagingPath: string,
  destinationPath: string,
  seen: SeenTarget | undefined,
  known: Known = {},
): Promise<string | undefined> {
  if (seen !== null) return commitRemoteStagingFile(sessionId, stagingPath, destinationPath, { ...known, seen });
  await renameIfFree(sessionId, stagingPath, destinationPath);
  return undefined;
}

export const parentOf = (file: string) => path.dirname(path.normalize(file));

/**
 * Writes new content to a staging path beside the destination. If the user may write to an existing destination but not
 * to its directory, the staging path is in the user's home directory.
 */
export const writeStagingFile = <Result>(
  besidePath: string,
  replacesFile: boolean,
  write: (stagingPath: string) => Promise<Result>,
): Promise<Result> =>
  write(besidePath).catch((error) => {
    if (!replacesFile || !isSftpPermissionError(error)) throw error;
    return write(path.basename(besidePath));
  });

/**
 * Replaces the destination with a staging file, which takes over who may do what with an existing file. The replacement
 * is atomic where that is possible and allowed. Otherwise the content of the existing file is overwritten. May return a
 * sentence for the user.
 */
export async function commitRemoteStagingFile(
  sessionId: string,
  stagingPath: string,
  destinationPath: string,
  known: Known = {},
): Promise<string | undefined> {
  const isBeside = parentOf(stagingPath) === parentOf(destinationPath);
  const replacement =
    isBeside && (await unlessDenied(prepareReplacement(sessionId, stagingPath, destinationPath, known)));
  const rewrite = () => rewriteRemoteFile(sessionId, stagingPath, destinationPath, known.seen ?? known.replaced);
  if (!replacement) return rewrite();
  try {
    return await replacement.carryOut(stagingPath);
  } catch (refusal) {
    // Nothing can take the place of a file that is a mount point, as in containers. Servers do not give that reason.
    if (kindOf(refusal) !== undefined && !isSftpPermissionError(refusal)) throw refusal;
    return rewrite().catch((error) => {
      throw isSftpPathNotFoundError(error) ? refusal : error;
    });
  }
}

/** Returns undefined if the staging file cannot be given all the attributes of the old one. */
async function prepareReplacement(
  sessionId: string,
  stagingPath: string,
  destinationPath: string,
  known: Known,
): Promise<Replacement | undefined> {
  const [replaced, staged] = await lookAtBoth(sessionId, stagingPath, destinationPath, known);
  const replacement = new Replacement(sessionId, destinationPath, replaced, known.seen);
  const recorded = replacement.prepare();
  try {
    // They come before the mode: until then, nobody else may read the staging file.
    if (replaced?.isFile && (await known.hasAttributes) !== false) {
      if (!(await (known.attributesCopied ?? copyAttributes(sessionId, destinationPath, stagingPath)))) {
        replacement.drop();
        return undefined;
      }
    }
    await sshManager.prepareRemoteAtomicReplace(sessionId, stagingPath, destinationPath, { staged, replaced });
  } catch (error) {
    replacement.drop();
    throw error;
  }
  await recorded;
  return replacement;
}

/** Returns the attributes of the file that will be replaced, or null if there is none, and of the staging file. */
const lookAtBoth = (sessionId: string, stagingPath: string, destinationPath: string, known: Uploaded) =>
  Promise.all([
    known.replaced === undefined ? lookAt(sessionId, destinationPath) : known.replaced,
    known.staged ?? sshManager.sftpLstat(sessionId, stagingPath),
  ]);

const unlessDenied = <Result>(request: Promise<Result>): Promise<Result | undefined> =>
  request.catch((error) => (isSftpPermissionError(error) ? undefined : Promise.reject(error)));
