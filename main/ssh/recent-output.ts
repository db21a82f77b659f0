/** How much output is kept for each session, in UTF-16 units. */
const KEPT_LENGTH = 256 * 1024;
const PIECE_LENGTH = 16 * 1024;
/** No terminal has modes with more digits. Without a limit, a server could make this store millions of them. */
const MAX_MODE_DIGITS = 4;
/**
 * The terminal's private modes, such as the screen of full-screen programs or the reports of the mouse, and its reset.
 */
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences consist of them
const MODE_CHANGE = /\x1b(?:c|\[\?([\d;]+)([hl]))/g;
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences consist of them
const UNFINISHED_SEQUENCE = /\x1b(?:\[[?\d;]{0,64})?$/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences consist of them
const FIRST_WHOLE_PART = /\x1b|(?<=\n)/;

interface Recording {
  pieces: string[];
  length: number;
  /** The modes that were changed by output that is no longer kept, the latest last. */
  modes: Map<string, string>;
  hasDropped: boolean;
}

/**
 * Keeps the latest output of each session for a page that has lost its terminals, for example in a crash. It is enough
 * to show a shell's prompt with the output before it, and for a full-screen program to draw itself again.
 */
export class RecentOutput {
  readonly #recordings = new Map<string, Recording>();

  add(sessionId: string, text: string): void {
    const recording: Recording = this.#recordings.get(sessionId) ?? {
      pieces: [],
      length: 0,
      modes: new Map(),
      hasDropped: false,
    };
    this.#recordings.set(sessionId, recording);
    const { pieces } = recording;
    const last = pieces.at(-1);
    if (last !== undefined && last.length + text.length <= PIECE_LENGTH) pieces[pieces.length - 1] = last + text;
    else pieces.push(text);
    recording.length += text.length;
    while (pieces[1] !== undefined && recording.length - (pieces[0] as string).length >= KEPT_LENGTH) {
      dropFirstPiece(recording);
    }
  }

  read(sessionId: string): string {
    const recording = this.#recordings.get(sessionId);
    if (!recording) return "";
    const text = recording.pieces.join("");
    if (!recording.hasDropped) return text;
    const modes = Array.from(recording.modes, ([mode, letter]) => `\x1b[?${mode}${letter}`);
    // The text may begin in the middle of an escape sequence or a character.
    return modes.join("") + text.slice(Math.max(0, text.search(FIRST_WHOLE_PART)));
  }

  forget(sessionId: string): void {
    this.#recordings.delete(sessionId);
  }
}

function dropFirstPiece(recording: Recording): void {
  const { pieces, modes } = recording;
  const dropped = pieces.shift() as string;
  const unfinished = UNFINISHED_SEQUENCE.exec(dropped)?.[0] ?? "";
  pieces[0] = unfinished + pieces[0];
  recording.length -= dropped.length - unfinished.length;
  recording.hasDropped = true;
  for (const [, changed, letter = ""] of dropped.matchAll(MODE_CHANGE)) {
    if (changed === undefined) modes.clear();
    for (const mode of changed?.split(";") ?? []) {
      if (mode.length > MAX_MODE_DIGITS) continue;
      modes.delete(mode);
      modes.set(mode, letter);
    }
  }
}
