/*
 * Sends one local file to the server, either from memory, read whole beforehand, or block by block
 * from an open local file. The segments decide which blocks are still missing, and `moveBlocks`
 * calls back for each with a lane to write on. The block that brings `unsent` to 0 also requests
 * the finish, and only then is the source checked for changes and the file placed at its
 * destination. A failure waits for the remote file's creation to settle before it is passed on,
 * and both files are closed in either case.
 */
import type { Stats } from "ssh2";
import type { ResumePlan, SftpAttrs, Uploaded } from "../../protocol.ts";
import { toAttrs } from "../../sftp-attrs.ts";
import { call } from "../call.ts";
import { unlessAborted } from "../channels.ts";
import { failureOf } from "../error-text.ts";
import { type MessageOf, post } from "../messages.ts";
import { explainWriteFailure, RemoteFile } from "../remote-file.ts";
import { moveBlocks, type TransferContext } from "./blocks.ts";
import { LocalFile } from "./local-file.ts";
import { Progress } from "./progress.ts";
import { Segments } from "./segments.ts";
import { hasChanged, isReadOnce, sourceChanged } from "./source-changed.ts";

/**
 * Returns null if the path does not exist, and undefined if the server refuses to tell. The core then asks again, and
 * gets the reason.
 */
const lookAt = (path: string, { lanes }: TransferContext): Promise<SftpAttrs | null | undefined> =>
  lanes
    .request((sftp) => call<Stats>((done) => sftp.lstat(path, done)))
    .then(toAttrs, (error) => (failureOf(error).kind === "not-found" ? null : undefined));

/** Uploads a file. Each block is written at its own offset. */
export async function upload(
  message: MessageOf<"sftp-put"> | MessageOf<"sftp-put-small"> | MessageOf<"sftp-put-chunked">,
  context: TransferContext,
): Promise<Uploaded | undefined> {
  const { id, path, localPath, mode, mtime } = message;
  // Only a chunked upload can resume. The others get an empty plan and so start from nothing.
  const plan: ResumePlan = message.type === "sftp-put-chunked" ? message : {};
  const isResumed = Boolean(plan.startOffset || plan.completedSegments?.length);
  const whole = message.type === "sftp-put-small" ? await context.smallFiles.read(message) : undefined;
  // The source is opened before the remote file is set up, so a missing local file fails without
  // touching the server.
  const local = whole ? undefined : await LocalFile.toRead(localPath, message);
  const size = whole?.length ?? local?.size ?? 0;
  const remote = RemoteFile.toWrite(path, { keepsContent: isResumed, mode });
  const segments = new Segments(size, plan);
  const progress = new Progress("upload", id, segments.present);
  // Counts only what this run must send: of 100 bytes with 40 present it starts at 60. If nothing
  // is missing it starts at 0, no block runs, and `finish` is called after the blocks instead.
  let unsent = size - segments.present;
  /** Where a source ends that has become shorter. */
  let end = size;
  let finishing: Promise<Uploaded | undefined> | undefined;
  /** Can be requested while the last blocks are in flight, because the server works through each lane in order. */
  const finish = async () => {
    const isLookedAt = message.type === "sftp-put-chunked";
    const [staged, replaced] = await Promise.all([
      remote.finish(mtime, { isLookedAt }),
      isLookedAt && message.replacedPath ? lookAt(message.replacedPath, context) : undefined,
    ]);
    return isLookedAt ? { staged, replaced } : undefined;
  };
  try {
    const reportsSegments = message.type === "sftp-put-chunked" && segments.isResumable;
    if (reportsSegments) post({ type: "sftp-upload-plan", id, segmentCount: segments.count });
    // Without blocks, nothing else would open the file, and an empty one must be created too.
    if (!segments.hasNext) await context.lanes.request((sftp) => remote.on({ sftp }));
    await moveBlocks(segments, context, "up", local, async (block, lane) => {
      // A small file's block is a view of the bytes in memory. The other buffer is uninitialised,
      // so whatever the read does not fill must be overwritten before it is sent.
      const bytes = whole?.subarray(block.start, block.start + block.length) ?? Buffer.allocUnsafeSlow(block.length);
      // For a small file there is no read, and `length` falls back to the full block.
      const [handle, length = bytes.length] = await Promise.all([remote.on(lane), local?.read(bytes, block.start)]);
      if (length < bytes.length) {
        if (message.hasListedSize) throw sourceChanged("The local file became shorter while it was read");
        bytes.fill(0, length); // cut off below
        // Blocks can overlap in time, so the lowest end wins: a block at 64 that reads only 10
        // bytes sets it to 74.
        end = Math.min(end, block.start + length);
      }
      await context.waitForDrain();
      // The upload may have been cancelled during the waits above; this keeps the block from being
      // written after that.
      context.stop.signal.throwIfAborted();
      const written = call((answer) => lane.sftp.write(handle, bytes, 0, bytes.length, block.start, answer)).catch(
        (error) => explainWriteFailure(lane.sftp, path, lane.writeLength, error),
      );
      unsent -= block.length;
      // The count drops only once the write has been issued, so the finish follows the last write.
      // Exactly one block reaches 0, so it is requested once.
      if (unsent === 0) finishing = finish();
      await Promise.all([written, finishing]);
      const segment = segments.arrived(block);
      progress.add(block.length, segments.contiguous);
      if (segment && reportsSegments) {
        post({ type: "sftp-upload-segment-done", id, segStart: segment.start, segSize: segment.size });
      }
      return undefined;
    }).finally(() => progress.end());
    // A changed source fails the upload only if its size was listed and it is small enough to be
    // read again. Otherwise the change is just reported in the result.
    const isTaken = !message.hasListedSize || isReadOnce(size);
    const [uploaded, isOther] = await Promise.all([
      finishing ?? finish(),
      local && hasChanged(local.assertNotRewritten(), isTaken),
    ]);
    if ("destinationPath" in message && message.destinationPath) {
      await unlessAborted(context.place(path, message.destinationPath), context.stop.signal);
    }
    if (end < size) await context.lanes.request((sftp) => call((done) => sftp.setstat(path, { size: end }, done)));
    return uploaded && { ...uploaded, size: end, hasChanged: isOther || end < size };
  } catch (error) {
    if (segments.contiguous > 0) progress.report();
    await remote.creationSettled();
    throw error;
  } finally {
    remote.close();
    await local?.close();
  }
}
