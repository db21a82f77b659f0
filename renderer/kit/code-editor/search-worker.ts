import {
  findNext,
  findPrevious,
  replaceAll,
  replaceNext,
  SearchQuery,
  search,
  setSearchQuery,
} from "@codemirror/search";
import { EditorState, type Transaction, type TransactionSpec } from "@codemirror/state";
import { EditorView } from "@codemirror/view";

/** The editor takes long for more of them than for a new text. */
const MAX_CHANGES = 1000;

const COMMANDS = { findNext, findPrevious, replaceNext, replaceAll };

export type SearchCommand = keyof typeof COMMANDS;

export interface SearchRequest {
  command: SearchCommand;
  /** Missing if it is the same as before. */
  text?: string;
  query: ConstructorParameters<typeof SearchQuery>[0];
  selection: { anchor: number; head: number };
  phrases: Record<string, string>[];
}

export interface SearchOutcome {
  changes: { from: number; to: number; insert: string }[];
  selection: { anchor: number; head: number };
  announcements: string[];
}

let doc = EditorState.create().doc;

/** Runs a command of the editor on a copy of its text. Returns null if it has found nothing. */
function run({ command, text, query, selection, phrases }: SearchRequest): SearchOutcome | null {
  if (text !== undefined) doc = EditorState.create({ doc: text }).doc;
  const extensions = [search(), ...phrases.map((some) => EditorState.phrases.of(some))];
  const { state } = EditorState.create({ doc, selection, extensions }).update({
    effects: setSearchQuery.of(new SearchQuery(query)),
  });
  let result: Transaction | undefined;
  const dispatch = (...specs: TransactionSpec[]) => {
    result = state.update(...specs);
  };
  // These commands use no more of a view.
  COMMANDS[command]({ state, dispatch, plugin: () => null } as unknown as EditorView);
  return result ? outcomeOf(result) : null;
}

function outcomeOf({ changes, newDoc, newSelection, effects }: Transaction): SearchOutcome {
  const { anchor, head } = newSelection.main;
  const list: SearchOutcome["changes"] = [];
  let [from, to, newTo] = [-1, 0, 0];
  changes.iterChanges((fromA, toA, _fromB, toB, inserted) => {
    if (from < 0) from = fromA;
    [to, newTo] = [toA, toB];
    if (list.length <= MAX_CHANGES) list.push({ from: fromA, to: toA, insert: inserted.toString() });
  });
  return {
    changes: list.length > MAX_CHANGES ? [{ from, to, insert: newDoc.sliceString(from, newTo) }] : list,
    selection: { anchor, head },
    announcements: effects.flatMap((effect) => (effect.is(EditorView.announce) ? effect.value : [])),
  };
}

addEventListener("message", ({ data }: MessageEvent<SearchRequest>) => postMessage(run(data)));
