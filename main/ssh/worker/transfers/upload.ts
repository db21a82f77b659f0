import { dirname } from "node:path/posix";
import type { ResumePlan } from "../../protocol.ts";
import { call } from "../call.ts";
import { SFTP_FAILURE } from "../error-text.ts";
import { type MessageOf, post } from "../messages.ts";
import { RemoteFile } from "../remote-file.ts";
import type { Lane } from "../sftp-lanes.ts";
import { moveBlocks, type TransferContext } from "./blocks.ts";
import { LocalFile } from "./local-file.ts";
import { Progress } from "./progress.ts";
import { Segments } from "./segments.ts";

/** Sends a file, each block to its own offset. */
export async function upload(
  message: MessageOf<"sftp-put"> | MessageOf<"sftp-put-chunked">,
  context: TransferContext,
): Promise<void> {
  const { id, path, localPath, mode, mtime } = message;
  const plan: ResumePlan = message.type === "sftp-put-chunked" ? message : {};
  const isResumed = Boolean(plan.startOffset || plan.completedSegments?.length);
  const local = await LocalFile.toRead(localPath, message.size);
  const remote = RemoteFile.toWrite(path, { keepsContent: isResumed, mode });
  const segments = new Segments(local.size, plan);
  const progress = new Progress("upload", id, segments.present);
  try {
    const reportsSegments = message.type === "sftp-put-chunked" && segments.isResumable;
    if (reportsSegments) post({ type: "sftp-upload-plan", id, segmentCount: segments.count });
    if (!segments.hasNext) await context.lanes.request((sftp) => remote.on({ sftp }));
    await moveBlocks(segments, context, "up", async (block, lane) => {
      const bytes = Buffer.allocUnsafeSlow(block.length);
      const [handle] = await Promise.all([remote.on(lane), local.read(bytes, block.start)]);
      await context.waitForDrain();
      context.stop.signal.throwIfAborted();
      const written = call((answer) => lane.sftp.write(handle, bytes, 0, bytes.length, block.start, answer)).catch(
        (error) => explainWriteFailure(lane, path, error),
      );
      // A file that goes in one piece is closed within the same round trip.
      await Promise.all([written, block.length === local.size && remote.finish(mtime)]);
      const segment = segments.arrived(block);
      progress.add(block.length, segments.contiguous);
      if (segment && reportsSegments) {
        post({ type: "sftp-upload-segment-done", id, segStart: segment.start, segSize: segment.size });
      }
    });
    await remote.finish(mtime);
    progress.finish();
  } catch (error) {
    if (segments.contiguous > 0) progress.report();
    await remote.creationSettled();
    throw error;
  } finally {
    remote.close();
    await local.close();
  }
}

/** The protocol has no status for a full disk, and servers call it just "Failure". */
async function explainWriteFailure(
  { sftp, writeLength }: Lane,
  path: string,
  cause: { code?: number },
): Promise<never> {
  if (cause.code !== SFTP_FAILURE) throw cause;
  const disk = await call<{ f_bavail: number; f_frsize: number }>((done) =>
    sftp.ext_openssh_statvfs(dirname(path), done as never),
  ).catch(() => undefined); // Not every server can tell.
  throw disk && disk.f_bavail * disk.f_frsize < writeLength ? new Error("No space left on device", { cause }) : cause;
}
