import { createReadStream } from "node:fs";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { createGunzip, createGzip } from "node:zlib";
import type { ClientChannel } from "ssh2";
import { shellQuote } from "../../../../bridge/shell-quote.ts";
import { type Channels, endCommand } from "../channels.ts";
import { exitOf, textOf } from "../commands.ts";
import type { MessageOf } from "../messages.ts";
import type { TransferContext } from "./blocks.ts";
import { LocalFile } from "./local-file.ts";
import { Progress } from "./progress.ts";

const FAST_COMPRESSION = 1;

/** Sends a file through the input of a command on the server. */
export async function uploadByCommand(
  { id, path, localPath, compress }: MessageOf<"sftp-upload">,
  channels: Channels,
  { rate, stop: { signal } }: TransferContext,
): Promise<void> {
  const progress = new Progress("upload", id, 0);
  const command = await start(channels, `${compress ? "gzip -dc" : "cat"} > ${shellQuote(path)}`, signal);
  async function* paced(source: Readable) {
    for await (const bytes of source) {
      await rate.take(bytes.length, signal);
      yield bytes;
      progress.add(bytes.length);
    }
  }
  command.channel.resume();
  const file = createReadStream(localPath, { highWaterMark: 256 * 1024 });
  const compressing = compress ? [createGzip({ level: FAST_COMPRESSION })] : [];
  try {
    // To wait for the sending alone would take for ever: a channel whose command has ended at once no longer says so.
    await Promise.all([pipeline([file, paced, ...compressing, command.channel], { signal }), command.succeeded]);
  } catch (error) {
    // When the command has failed, what it says is the reason why nothing could be sent.
    signal.throwIfAborted();
    await command.succeeded;
    throw error;
  } finally {
    file.destroy();
  }
  progress.finish();
}

/** Fetches a file, or the rest of one, from the output of a command on the server. */
export async function downloadByCommand(
  { id, path, localPath, totalSize, start: offset = 0, compress, mode }: MessageOf<"sftp-download">,
  channels: Channels,
  { rate, stop: { signal } }: TransferContext,
): Promise<void> {
  const progress = new Progress("download", id, offset);
  const end = offset + totalSize;
  const readAll = compress ? `gzip -c${FAST_COMPRESSION}` : "cat";
  const readRest = `tail -c +${offset + 1}`;
  const file = `< ${shellQuote(path)}`;
  const line = offset === 0 ? `${readAll} ${file}` : `${readRest} ${file}${compress ? ` | ${readAll}` : ""}`;

  const command = await start(channels, line, signal);
  const local = await LocalFile.toWrite(localPath, { keepsContent: offset > 0, mode });
  try {
    const source: Readable = compress ? command.channel.pipe(createGunzip()) : command.channel;
    let position = offset;
    for await (const bytes of source) {
      // A file that grows meanwhile is fetched as long as it was.
      const wanted: Buffer = bytes.subarray(0, end - position);
      await rate.take(wanted.length, signal);
      await local.write(wanted, position);
      position += wanted.length;
      progress.add(wanted.length);
      if (position === end) break;
    }
    signal.throwIfAborted();
    if (position < end) {
      // The first command of two may have failed without the second one noticing.
      throw new Error((await command.succeeded) || "The remote file became shorter while it was read");
    }
    progress.finish();
  } finally {
    command.channel.unpipe();
    endCommand(command.channel);
    await local.close();
  }
}

interface Command {
  channel: ClientChannel;
  /** Fails with what the command says about its failure; error output alone is no failure. */
  succeeded: Promise<string>;
}

async function start(channels: Channels, line: string, signal: AbortSignal): Promise<Command> {
  const channel = await channels.exec(line);
  signal.addEventListener("abort", () => endCommand(channel), { once: true });
  if (signal.aborted) endCommand(channel);
  const succeeded = Promise.all([exitOf(channel), textOf(channel.stderr)]).then(([{ code }, stderr]) => {
    if (code !== 0) throw new Error(stderr.trim() || `The command ended with ${code ?? "a signal"}`);
    return stderr.trim();
  });
  succeeded.catch(() => {}); // Whoever waits for the content asks for this afterwards.
  return { channel, succeeded };
}
