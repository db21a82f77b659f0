import type { ResumePlan } from "../../protocol.ts";
import { call } from "../call.ts";
import { type MessageOf, post } from "../messages.ts";
import { RemoteFile } from "../remote-file.ts";
import type { Lane } from "../sftp-lanes.ts";
import { moveBlocks, type TransferContext } from "./blocks.ts";
import { LocalFile } from "./local-file.ts";
import { Progress } from "./progress.ts";
import { type Block, Segments } from "./segments.ts";

/** Fetches a file, each block written at its own offset as it comes. */
export async function download(
  message: MessageOf<"sftp-get"> | MessageOf<"sftp-get-small">,
  context: TransferContext,
): Promise<void> {
  const { id, path, localPath, size, mode } = message;
  const plan: ResumePlan = message.type === "sftp-get" ? message : {};
  const segments = new Segments(size, plan);
  const progress = new Progress("download", id, segments.present);
  const isResumed = Boolean(plan.startOffset || plan.completedSegments?.length);
  const whole = message.type === "sftp-get-small" ? Buffer.allocUnsafeSlow(size) : undefined;
  const local = whole ? undefined : await LocalFile.toWrite(localPath, { keepsContent: isResumed, mode });
  const remote = RemoteFile.toRead(path);
  const fetch = async (block: Block, lane: Lane) => {
    const handle = await remote.on(lane);
    const bytes = whole?.subarray(block.start, block.start + block.length) ?? Buffer.allocUnsafeSlow(block.length);
    for (let done = 0; done < bytes.length; ) {
      const length = await call<number>((answer) =>
        lane.sftp.read(handle, bytes, done, bytes.length - done, block.start + done, answer),
      );
      // A rotated log, for example. To go on asking would never end.
      if (length === 0) throw new Error("The remote file became shorter while it was read");
      done += length;
    }
    context.stop.signal.throwIfAborted();
    await local?.write(bytes, block.start);
    const segment = segments.arrived(block);
    progress.add(block.length, segments.contiguous);
    if (segment && segments.isResumable) {
      post({ type: "sftp-download-segment-done", id, segStart: segment.start, segSize: segment.size });
    }
  };
  try {
    if (segments.isResumable) post({ type: "sftp-download-plan", id, segmentCount: segments.count });
    await moveBlocks(segments, context, "down", async (block, lane) => {
      // Asked together with the last block, this costs no time.
      await Promise.all([fetch(block, lane), !segments.hasNext && remote.assertOneFile()]);
    });
    if (whole) await context.smallFiles.write(message, whole);
    progress.finish();
  } catch (error) {
    if (segments.contiguous > 0) progress.report();
    throw error;
  } finally {
    remote.close();
    await local?.close();
  }
}
