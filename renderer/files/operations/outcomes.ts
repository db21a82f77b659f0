import { kindOf } from "../../../bridge/error-kinds.ts";
import { MAX_REQUEST_PATHS } from "../../../bridge/limits.ts";
import type { PathsResult } from "../../../bridge/records/transfers.ts";
import { readWholeListing } from "../../remote-fs/read-listing.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify, notifyFailure, notifyWhile } from "../../state/notify.ts";
import type { BatchResult } from "../../state/run-batch-action.ts";
import { translateCoreFailure } from "../../texts/core-failure.ts";
import { type PlainTextKey, t } from "../../texts/index.ts";
import { reloadDirectories } from "./show-changes.ts";

export type SftpWriteOutcome = "applied" | "not-applied" | "unknown";

/** Shows what the core has to say about an entry although it was moved or copied. */
export function notifyRemark(remark: string | undefined): void {
  if (remark) notify("warning", translateCoreFailure(remark));
}

/** One of several entries that an action failed for, and why. */
type Failures = BatchResult<string>["failed"] | PathsResult["failed"];

export function notifyFailures(what: PlainTextKey, failed: Failures): void {
  if (failed.length > 0) notify("error", `${t(what)} ${t("sftp.itemCount", { count: failed.length })}${whyOf(failed)}`);
}

/** Ends a notice about several entries with the reason of the first failure, without what a command says after it. */
export const whyOf = ([first]: Failures): string =>
  first ? `: ${errorMessage(first.error).trim().split("\n", 1)}` : "";

/**
 * Asks the core for many paths, as many at a time as one request may name. A request that fails as a whole, or that is
 * not made any more, counts for each of its paths.
 */
export async function requestForPaths(
  paths: readonly string[],
  request: (paths: string[]) => Promise<PathsResult>,
  signal?: AbortSignal,
): Promise<PathsResult> {
  const result: PathsResult = { succeeded: [], failed: [] };
  for (let start = 0; start < paths.length; start += MAX_REQUEST_PATHS) {
    const batch = paths.slice(start, start + MAX_REQUEST_PATHS);
    try {
      signal?.throwIfAborted();
      const { succeeded, failed } = await request(batch);
      result.succeeded.push(...succeeded);
      result.failed.push(...failed);
    } catch (error) {
      const failure = { error: errorMessage(error), kind: kindOf(error) };
      result.failed.push(...batch.map((path) => ({ path, ...failure })));
    }
  }
  return result;
}

/** Returns null when the directory cannot be listed. */
export const listRemotePaths = (sessionId: string, directory: string): Promise<Set<string> | null> =>
  readWholeListing(sessionId, directory).then(
    (entries) => new Set(entries.map(({ path }) => path)),
    () => null,
  );

interface DirectoryChange {
  directory: string;
  /** Shown while a far or silent server takes its time. */
  runningText: string;
  request: Promise<unknown>;
  /** Reads from the directory's paths whether the change was made. */
  outcomeOf(listed: ReadonlySet<string>): SftpWriteOutcome;
  failureText: PlainTextKey;
}

/** Whether a change was made; the user is notified if not. A timeout proves nothing: only the reply may be lost. */
export async function confirmChange(sessionId: string, change: DirectoryChange): Promise<boolean> {
  try {
    await notifyWhile(change.runningText, change.request);
    return true;
  } catch (error) {
    let outcome: SftpWriteOutcome = "not-applied";
    if (kindOf(error) === "timeout") {
      const listed = await listRemotePaths(sessionId, change.directory);
      outcome = listed ? change.outcomeOf(listed) : "unknown";
    }
    if (outcome === "not-applied") notifyFailure(change.failureText, error);
    if (outcome === "unknown") {
      notify("warning", t("sftp.writeOutcomeUnknown"));
      await reloadDirectories(sessionId, [change.directory]);
    }
    return outcome === "applied";
  }
}
