/*
 * Runs the search commands for a view, either at once on the view or through a worker that works
 * on a copy of the text. Worker commands form a chain of promises, so one question is open at a
 * time. Each answer is applied to the view only if its document and read-only setting are still
 * those the question was asked about. A worker that fails or stays silent too long is ended, and
 * the next question starts another.
 */
import { findNext, findPrevious, getSearchQuery, replaceAll, replaceNext } from "@codemirror/search";
import { EditorState, type Text } from "@codemirror/state";
import { EditorView, type PluginValue, ViewPlugin } from "@codemirror/view";
import type { SearchCommand, SearchOutcome, SearchRequest } from "./search-worker.ts";
import { watchSilence } from "./silence.ts";
import { textOf, toDocument } from "./text-of.ts";

const MAX_SEARCH_SECONDS = 10;
/** In a shorter text, a search for plain words takes no time worth mentioning. */
const QUICK_LENGTH = 200_000;
const COMMANDS = { findNext, findPrevious, replaceNext, replaceAll };

export type SearchResult = "done" | "nothing" | "too-long";

/** Finds and replaces in a worker, since neither a long text nor a regular expression may hold up the window. */
class TextSearch implements PluginValue {
  readonly #view: EditorView;
  #worker: Worker | undefined;
  /** The text that the worker has. */
  #sent: Text | undefined;
  #queued = 0;
  #running: Promise<SearchResult> = Promise.resolve("done");

  constructor(view: EditorView) {
    this.#view = view;
  }

  /** One command after another, each from where the one before it has led. */
  run(command: SearchCommand): SearchResult | Promise<SearchResult> {
    const { doc } = this.#view.state;
    // The quick way is closed while commands are queued, or this one would overtake them. A
    // regular expression goes to the worker however short the text is.
    if (this.#queued === 0 && doc.length <= QUICK_LENGTH && !getSearchQuery(this.#view.state).regexp) {
      return COMMANDS[command](this.#view) ? "done" : "nothing";
    }
    this.#queued++;
    // The view's state is read only when the command's turn comes, so it starts from the selection
    // that the one before has left.
    this.#running = this.#running.then(() => this.#runInWorker(command)).finally(() => void this.#queued--);
    return this.#running;
  }

  /**
   * Also called when a question is given up. Forgetting `#sent` matters, because a new worker
   * begins without the text.
   */
  destroy(): void {
    this.#worker?.terminate();
    this.#worker = undefined;
    this.#sent = undefined;
  }

  async #runInWorker(command: SearchCommand): Promise<SearchResult> {
    const { state } = this.#view;
    const { search, caseSensitive, literal, regexp, replace, wholeWord, valid } = getSearchQuery(state);
    if (!valid || (state.readOnly && command.startsWith("replace"))) return "nothing";
    const { anchor, head } = state.selection.main;
    // The text is left out if the worker already has this very document; the comparison is by
    // identity, so it costs nothing for long texts.
    const outcome = await this.#ask({
      command,
      query: { search, caseSensitive, literal, regexp, replace, wholeWord },
      selection: { anchor, head },
      phrases: [...state.facet(EditorState.phrases)],
      ...(this.#sent !== state.doc && { text: textOf(state.doc) }),
    });
    // This has to come before `#sent` is set: the worker is gone, and its successor needs the
    // whole text.
    if (outcome === "too-long") return outcome;
    this.#sent = state.doc;
    if (!outcome) return "nothing";
    // Beyond 1000 changes the worker sends a single one that spans them all, so an insertion can
    // be long. Waiting here gives the user time to type, hence the check that follows.
    const changes = await Promise.all(
      outcome.changes.map(async ({ from, to, insert }) => ({ from, to, insert: await toDocument(insert) })),
    );
    // The user has typed on, or the server's text is about to come.
    if (this.#view.state.doc !== state.doc || this.#view.state.readOnly !== state.readOnly) return "done";
    // The changes count in the old document, the selection in the new one.
    this.#view.dispatch({
      changes,
      selection: outcome.selection,
      effects: outcome.announcements.map((text) => EditorView.announce.of(text)),
      userEvent: command.startsWith("replace") ? "input.replace" : "select.search",
    });
    // Scrolling is a second step, since it needs the selection as it is after the changes.
    if (command !== "replaceAll") {
      const { main } = this.#view.state.selection;
      this.#view.dispatch({ effects: EditorView.scrollIntoView(main, { y: "center" }) });
    }
    return "done";
  }

  #ask(request: SearchRequest): Promise<SearchOutcome | null | "too-long"> {
    this.#worker ??= new Worker(new URL("./search-worker.ts", import.meta.url), { type: "module" });
    const worker = this.#worker;
    return new Promise((resolve) => {
      // Each question replaces the handlers of the one before, which works because questions never
      // overlap.
      const settle = (answer: SearchOutcome | null | "too-long") => {
        endWatch();
        resolve(answer);
      };
      // A running search cannot be interrupted from outside, so the worker itself is ended.
      const giveUp = () => {
        this.destroy();
        settle("too-long");
      };
      const endWatch = watchSilence(MAX_SEARCH_SECONDS, giveUp);
      worker.onmessage = ({ data }) => settle(data);
      worker.onerror = giveUp;
      worker.postMessage(request);
    });
  }
}

export const textSearch = ViewPlugin.fromClass(TextSearch);

/**
 * A view without the plugin answers "nothing".
 */
export const runSearch = async (view: EditorView, command: SearchCommand): Promise<SearchResult> =>
  (await view.plugin(textSearch)?.run(command)) ?? "nothing";
