import { invertedEffects } from "@codemirror/commands";
import {
  type ChangeSet,
  type EditorState,
  type Extension,
  StateEffect,
  StateField,
  type Text,
} from "@codemirror/state";

/**
 * The editor itself knows only lines. For a text that has several kinds of line breaks, this remembers which one ends
 * each line, as a character for each break.
 */
const lineEnds = StateField.define<string | undefined>({
  create: () => undefined,
  update(ends, { docChanged, startState, changes, effects }) {
    const given = effects.findLast((effect) => effect.is(setLineEnds));
    if (given) return given.value;
    return docChanged && ends !== undefined ? followChanges(ends, startState.doc, changes) : ends;
  },
});

export const setLineEnds = StateEffect.define<string | undefined>();

export const readLineEnds = (state: EditorState): string | undefined => state.field(lineEnds, false);

export const keepLineEnds = (ends: string | undefined): Extension => [
  lineEnds.init(() => ends),
  // Undoing brings a deleted line back with the end that it had.
  invertedEffects.of(({ startState, docChanged }) => {
    const before = startState.field(lineEnds);
    return docChanged && before !== undefined ? [setLineEnds.of(before)] : [];
  }),
];

/** A new line ends as the one in which it begins. */
function followChanges(ends: string, before: Text, changes: ChangeSet): string {
  const parts: string[] = [];
  let done = 0;
  changes.iterChanges((from, to, _from, _to, { lines }) => {
    const first = before.lineAt(from).number - 1;
    const last = before.lineAt(to).number - 1;
    if (first === last && lines === 1) return;
    const neighbour = ends[first] ?? ends[first - 1] ?? "\n";
    parts.push(ends.slice(done, first), neighbour.repeat(lines - 1));
    done = last;
  });
  return parts.length === 0 ? ends : parts.join("") + ends.slice(done);
}
