import type { Downloaded, ResumePlan } from "../../protocol.ts";
import { call } from "../call.ts";
import { type MessageOf, post } from "../messages.ts";
import { RemoteFile } from "../remote-file.ts";
import type { Lane } from "../sftp-lanes.ts";
import { moveBlocks, type TransferContext } from "./blocks.ts";
import { LocalFile } from "./local-file.ts";
import { Progress } from "./progress.ts";
import { type Block, Segments } from "./segments.ts";
import { hasChanged, isReadOnce, sourceChanged } from "./source-changed.ts";

/**
 * Downloads a file. Each block is written at its own offset when it arrives. With `hasListedSize`, a source that has
 * changed is read again by the caller; otherwise, it is taken as it is.
 */
export async function download(
  message: MessageOf<"sftp-get"> | MessageOf<"sftp-get-small">,
  context: TransferContext,
): Promise<Downloaded> {
  const { id, path, localPath, size, hasListedSize, mode, mtime = 0 } = message;
  const source = { size, mtime, hasListedSize };
  const plan: ResumePlan = message.type === "sftp-get" ? message : {};
  const segments = new Segments(size, plan);
  const progress = new Progress("download", id, segments.present);
  const isResumed = Boolean(plan.startOffset || plan.completedSegments?.length);
  // One byte longer than the file. That byte only arrives if the file has grown. The buffer must have memory of its
  // own, because it is transferred to the thread that writes the file.
  const whole = message.type === "sftp-get-small" ? Buffer.allocUnsafeSlow(size + 1) : undefined;
  const local = whole ? undefined : await LocalFile.toWrite(localPath, { keepsContent: isResumed, mode });
  const remote = RemoteFile.toRead(path);
  let isOneBlock = false;
  let end = size;
  let isOther = false;
  const noteChange = (isSeen: boolean) => {
    isOther ||= isSeen;
  };
  const fetch = async (block: Block, lane: Lane) => {
    const handle = await remote.on(lane);
    const blockEnd = block.start + block.length;
    const bytes = whole?.subarray(block.start, blockEnd + 1) ?? Buffer.allocUnsafeSlow(block.length);
    let done = 0;
    while (done < block.length) {
      const length = await call<number>((answer) =>
        lane.sftp.read(handle, bytes, done, bytes.length - done, block.start + done, answer),
      );
      if (length === 0) {
        // A log file may have been rotated, for example.
        if (hasListedSize) throw sourceChanged("The remote file became shorter while it was read");
        end = Math.min(end, block.start + done);
        break;
      }
      done += length;
    }
    if (hasListedSize && blockEnd === size && done > block.length) throw sourceChanged("The remote file has grown");
    context.stop.signal.throwIfAborted();
    return bytes;
  };
  const store = async (block: Block, bytes: Buffer) => {
    await local?.write(bytes, block.start);
    const segment = segments.arrived(block);
    progress.add(block.length, segments.contiguous);
    if (segment && segments.isResumable) {
      post({ type: "sftp-download-segment-done", id, segStart: segment.start, segSize: segment.size });
    }
  };
  try {
    if (segments.isResumable) post({ type: "sftp-download-plan", id, segmentCount: segments.count });
    await moveBlocks(segments, context, "down", local, async (block, lane) => {
      isOneBlock = block.length === size;
      // These checks are sent along with blocks, so they cost no extra round trip. The server answers the first one
      // after it has read the block.
      const [bytes] = await Promise.all([
        fetch(block, lane),
        !whole &&
          (isOneBlock || (hasListedSize && block.start === 0)) &&
          hasChanged(remote.assertUnchanged(source), !hasListedSize).then(noteChange),
        !segments.hasNext && hasChanged(remote.assertOneFile(), !hasListedSize).then(noteChange),
      ]);
      return () => store(block, bytes);
    }).finally(() => progress.end());
    if (!whole && !isOneBlock) {
      const isTaken = !hasListedSize || isReadOnce(size);
      noteChange(await hasChanged(remote.assertUnchanged({ size, mtime }), isTaken));
    }
    if (whole) await context.smallFiles.write(message, whole.subarray(0, end));
    else if (end < size) await local?.truncate(end);
    return { size: end, hasChanged: isOther || end < size };
  } catch (error) {
    if (segments.contiguous > 0) progress.report();
    throw error;
  } finally {
    remote.close();
    await local?.close();
  }
}
