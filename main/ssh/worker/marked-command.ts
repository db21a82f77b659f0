import { randomBytes } from "node:crypto";
import type { Readable } from "node:stream";
import { interceptInput } from "./ssh2-internals.ts";

/** These hold tools such as `ss`, and are missing from the PATH of ordinary accounts on some systems. */
const SYSTEM_DIRECTORIES = "/usr/local/sbin:/usr/sbin:/sbin";

/** Whatever the account's shell is, a quoted word holds these as they are: tcsh ends a line at each, fish a quote. */
const CHANGED_IN_QUOTES = /['\\!\n]/g;
const asEscape = (character: string) => `\\0${character.charCodeAt(0).toString(8).padStart(3, "0")}`;

export interface MarkedCommand {
  /** What the server's login shell is given. */
  line: string;
  /** After it come the number of the command's process group, a semicolon, and then the command's own output. */
  outputMark: Buffer;
  errorMark: Buffer;
}

/**
 * Has the account's shell, whichever it is, replace itself by an `sh` that runs the command. So nothing can print after
 * the command, and what its start-up files print lies before the marks.
 */
export function markCommand(command: string): MarkedCommand {
  const id = randomBytes(8).toString("hex");
  // A mark is put together only on the server: a shell that traces its commands must not print it early.
  const script = [
    `shift; printf "%s%s $$;" ${id} -err >&2; printf "%s%s $$;" ${id} -out`,
    `export PATH="$PATH:${SYSTEM_DIRECTORIES}"; unset BASH_ENV`,
    command,
  ].join("\n");
  return {
    line: `exec sh -c 'eval "$(printf %b "$1")"' sh '${script.replace(CHANGED_IN_QUOTES, asEscape)}'`,
    outputMark: Buffer.from(`${id}-out`),
    errorMark: Buffer.from(`${id}-err`),
  };
}

/** No start-up file prints so much, unless it never ends. */
const MAX_START_UP_OUTPUT = 1024 * 1024;
const LAST_WORDS_LENGTH = 300;

/** What comes on an output before the command's own: it never reaches the output's reader. */
export class StartUpOutput {
  /** Completes with the number of the process group when the command's own output begins; fails when there is none. */
  readonly ended: Promise<number>;
  #last = Buffer.alloc(0);

  constructor(output: Readable, mark: Buffer) {
    let length = 0;
    this.ended = new Promise((resolve, reject) => {
      interceptInput(output, (bytes) => {
        length += bytes?.length ?? 0;
        if (bytes === null || length > MAX_START_UP_OUTPUT) {
          reject(new Error("The login shell did not start the command"));
          return bytes;
        }
        const seen = Buffer.concat([this.#last, bytes]);
        const markStart = seen.indexOf(mark);
        const markEnd = markStart < 0 ? -1 : seen.indexOf(";", markStart);
        if (markEnd < 0) {
          this.#last = seen.subarray(-LAST_WORDS_LENGTH);
          return undefined;
        }
        resolve(Number(seen.toString("latin1", markStart + mark.length, markEnd)));
        return seen.subarray(markEnd + 1);
      });
    });
    this.ended.catch(() => {}); // Not everybody waits for this.
  }

  get lastWords(): string {
    return this.#last.toString("utf8").trim();
  }
}
