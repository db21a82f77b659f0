import type { ClientChannel } from "ssh2";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import type { CommandResult } from "../protocol.ts";
import { type Channels, type ExecOptions, outcomeUnknown, unlessAborted } from "./channels.ts";
import { failureOf } from "./error-text.ts";
import { type Handlers, type MessageOf, post } from "./messages.ts";
import { PrintedText } from "./printed-text.ts";

const DEFAULT_TIMEOUT_MS = 30_000;
/** For each of the two outputs. */
const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;

/** Runs commands beside the shell. Their output is decoded as UTF-8, like file names. */
export function commands(channels: Channels): Handlers<"exec" | "exec-cancel"> {
  const cancellable = new Map<string, AbortController>();

  async function run(message: MessageOf<"exec">): Promise<void> {
    const { id, cmd, timeoutMs = DEFAULT_TIMEOUT_MS, maxOutputBytes, cancelId, isMinor } = message;
    const cancel = new AbortController();
    if (cancelId) cancellable.set(cancelId, cancel);
    try {
      const { code, output, stderr } = await outputOf(
        channels,
        cmd,
        AbortSignal.any([AbortSignal.timeout(timeoutMs), cancel.signal]),
        maxOutputBytes,
        { isMinor },
      );
      post({ type: "exec-result", id, ...(code === undefined ? {} : { code }), output, stderr });
    } catch (error) {
      post({ type: "exec-error", id, ...failureOf(error) });
    } finally {
      if (cancelId) cancellable.delete(cancelId);
    }
  }

  return {
    exec: run,
    "exec-cancel": ({ cancelId }) => cancellable.get(cancelId)?.abort(),
  };
}

export async function outputOf(
  channels: Channels,
  command: string,
  signal: AbortSignal,
  maxBytes = MAX_OUTPUT_BYTES,
  options: ExecOptions = {},
): Promise<CommandResult> {
  const channel = await channels.exec(command, { ...options, signal });
  try {
    const ended = Promise.all([textOf(channel, maxBytes), textOf(channel.stderr, maxBytes), exitCodeOf(channel)]);
    const [output, stderr, code] = await unlessAborted(ended, signal);
    return { ...(code === undefined ? {} : { code }), output, stderr };
  } catch (error) {
    channels.end(channel);
    throw signal.aborted ? outcomeUnknown(error) : error;
  }
}

/** Resolves with undefined if the command was ended by a signal. */
function exitCodeOf(channel: ClientChannel): Promise<number | undefined> {
  return new Promise((resolve) => {
    channel.once("close", (code?: number | null) => resolve(code ?? undefined));
  });
}

/** Returns the whole output of a command. Fails if it is longer than `maxBytes`. */
function textOf(stream: NodeJS.ReadableStream, maxBytes: number): Promise<string> {
  const printed = new PrintedText();
  let text = "";
  let length = 0;
  return new Promise((resolve, reject) => {
    const onData = (bytes: Buffer) => {
      text += printed.write(bytes);
      length += bytes.length;
      if (length <= maxBytes) return;
      stream.off("data", onData);
      reject(coreFailure("命令的输出过多", { kind: "too-large" }));
    };
    stream.on("data", onData);
    stream.once("end", () => resolve(text + printed.end()));
  });
}
