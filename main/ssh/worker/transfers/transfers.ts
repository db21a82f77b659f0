/*
 * Turns each transfer message into one upload or download and posts one answer, a result or an
 * error, under the message's `id`. Every run registers a stop signal under its `transferId` before
 * it asks the lanes for a turn, and removes it when it ends. A cancel request goes through these
 * signals and does not wait for the runs to end. The rate limit, the small-file thread and the
 * table of running transfers are shared by all runs.
 */
import { errorOfKind } from "../../../../bridge/error-kinds.ts";
import type { Downloaded, TransferRequest, Uploaded } from "../../protocol.ts";
import type { Link } from "../link.ts";
import { type Handlers, post } from "../messages.ts";
import type { SftpLanes } from "../sftp-lanes.ts";
import { postSftpError, rename } from "../sftp-requests.ts";
import type { TransferContext } from "./blocks.ts";
import { download } from "./download.ts";
import { RateBucket } from "./rate-bucket.ts";
import { SmallFiles } from "./small-files.ts";
import { upload } from "./upload.ts";

/** Handles all requests that transfer files. One rate limit applies to all of them. */
export function transfers(
  { waitForDrain }: Link,
  lanes: SftpLanes,
): Handlers<TransferRequest["type"] | "sftp-cancel" | "set-rate-limit"> {
  const rate = new RateBucket();
  const smallFiles = new SmallFiles();
  const place = (stagingPath: string, destinationPath: string) =>
    lanes.request((sftp) => rename(sftp, stagingPath, destinationPath));
  // Several messages can carry the same `transferId`, so each id has a set of signals, and one
  // cancel stops them all.
  const running = new Map<string, Set<AbortController>>();

  const run =
    <Message extends TransferRequest>(
      move: (message: Message, context: TransferContext) => Promise<Downloaded | Uploaded | undefined>,
    ) =>
    async (message: Message) => {
      const { id, transferId } = message;
      const stop = new AbortController();
      const others = running.get(transferId) ?? new Set();
      running.set(transferId, others.add(stop));
      try {
        const context = { lanes, rate, smallFiles, place, waitForDrain, stop };
        const result = await lanes.transfer(() => move(message, context));
        // An upload or download that returns nothing is still answered, without a `result` field.
        post({ type: "sftp-result", id, ...(result && { result }) });
      } catch (error) {
        // If the transfer was cancelled, that stays the reason, and `error` is only a consequence of it.
        stop.abort(error);
        postSftpError(id, stop.signal.reason);
      } finally {
        others.delete(stop);
        // The entry goes with the last run of its id: of two runs, the first to end leaves a set
        // of one.
        if (others.size === 0) running.delete(transferId);
      }
    };

  return {
    "sftp-put-small": run(upload),
    "sftp-get-small": run(download),
    "sftp-put": run(upload),
    "sftp-put-chunked": run(upload),
    "sftp-get": run(download),
    "sftp-cancel": ({ transferId }) => {
      // An id with no run left gives an empty loop, so a late cancel does nothing.
      for (const stop of running.get(transferId) ?? []) stop.abort(errorOfKind("cancelled", "Transfer cancelled"));
    },
    "set-rate-limit": ({ bytesPerSec }) => rate.setRate(bytesPerSec),
  };
}
