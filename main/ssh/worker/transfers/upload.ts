import type { ResumePlan } from "../../protocol.ts";
import { call } from "../call.ts";
import { type MessageOf, post } from "../messages.ts";
import { RemoteFile } from "../remote-file.ts";
import { moveBlocks, type TransferContext } from "./blocks.ts";
import { LocalFile } from "./local-file.ts";
import { Progress } from "./progress.ts";
import { Segments } from "./segments.ts";

/** Sends a file, each block to its own offset. */
export async function upload(
  message: MessageOf<"sftp-put"> | MessageOf<"sftp-put-chunked">,
  context: TransferContext,
): Promise<void> {
  const { id, path, localPath } = message;
  const plan: ResumePlan = message.type === "sftp-put-chunked" ? message : {};
  const isResumed = Boolean(plan.startOffset || plan.completedSegments?.length);
  const local = await LocalFile.toRead(localPath);
  const remote = RemoteFile.toWrite(path, { keepsContent: isResumed, mode: message.mode });
  try {
    const segments = new Segments(local.size, plan);
    const progress = new Progress("upload", id, segments.present);
    const reportsSegments = message.type === "sftp-put-chunked" && segments.isResumable;
    if (reportsSegments) post({ type: "sftp-upload-plan", id, segmentCount: segments.count });
    if (local.size === 0) await context.lanes.request((sftp) => remote.on({ sftp }));
    await moveBlocks(segments, context, "write", async (block, lane) => {
      const bytes = Buffer.allocUnsafeSlow(block.length);
      const [handle] = await Promise.all([remote.on(lane), local.read(bytes, block.start)]);
      await context.waitForDrain();
      await call((answer) => lane.sftp.write(handle, bytes, 0, bytes.length, block.start, answer));
      progress.add(block.length);
      const segment = segments.arrived(block);
      if (segment && reportsSegments) {
        post({ type: "sftp-upload-segment-done", id, segStart: segment.start, segSize: segment.size });
      }
    });
    progress.finish();
  } finally {
    remote.close();
    await local.close();
  }
}
