import { randomUUID } from "node:crypto";
import path from "node:path";

const STAGING_PREFIX = ".zyravik-";
const STAGING_SUFFIX = ".part";
const MAX_ID_LENGTH = 48;
/** What a file holds while it is written over lies in two more, beside the staging path. */
const MANAGED_NAME =
  /^\.zyravik-[\w-]{1,48}-[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}\.part(\.new|\.old)?(\.part)?$/i;

/**
 * Removes staging names from a server's error message. The user knows the directory, but not our temporary names in it.
 */
export const withoutStagingNames = (text: string): string =>
  text.replace(/\/?\.zyravik-[\w-]+-[0-9a-f-]{36}\.part(\.new|\.old)?(\.part)?/g, "");

export const isManagedName = (name: string): boolean => MANAGED_NAME.test(name);

/** The mode of a staging file that will replace another file. Nobody else may read it until it has that file's mode. */
export const PRIVATE_STAGING_MODE = 0o600;

/** The beginning of the name of each staging file whose operation's id begins with `idPrefix`. */
export const stagingPrefixOf = (idPrefix: string): string =>
  STAGING_PREFIX + idPrefix.replace(/[^\w-]/g, "_").slice(0, MAX_ID_LENGTH);

/** The UUID makes the name unique; the id only tells which operation wrote it. */
export const stagingName = (operationId: string): string =>
  `${stagingPrefixOf(operationId || "transfer")}-${randomUUID()}${STAGING_SUFFIX}`;

export const createLocalStagingPath = (destination: string, operationId: string): string =>
  path.join(path.dirname(destination), stagingName(operationId));

export const createRemoteStagingPath = (destination: string, operationId: string): string =>
  path.posix.join(path.posix.dirname(destination), stagingName(operationId));

/** Whether the path is one of our staging files beside the destination. Cleanup deletes nothing else. */
export function isManagedLocalStagingPath(stagingPath: string, destinationPath: string): boolean {
  const directoryOf = (file: string) => {
    const directory = path.dirname(path.resolve(file));
    return process.platform === "win32" ? directory.toLowerCase() : directory;
  };
  return directoryOf(stagingPath) === directoryOf(destinationPath) && isManagedName(path.basename(stagingPath));
}

/**
 * A relative path is in the user's home directory. It is used when the user may not write to the destination's
 * directory.
 */
export const isManagedRemoteStagingPath = (stagingPath: string, destinationPath: string): boolean =>
  [".", path.posix.dirname(path.posix.normalize(destinationPath))].includes(path.posix.dirname(stagingPath)) &&
  isManagedName(path.posix.basename(stagingPath));

/** Returns the staging path if it may be deleted, and null otherwise. Use it for paths from a stored record. */
export function resolveDiscardableStagingPath(stagingPath?: string, destinationPath?: string): string | null {
  return stagingPath && destinationPath && isManagedLocalStagingPath(stagingPath, destinationPath) ? stagingPath : null;
}
