import { closeSearchPanel, getSearchQuery, openSearchPanel, search } from "@codemirror/search";
import { EditorView, keymap } from "@codemirror/view";
import type { SearchCommand } from "./search-worker.ts";
import { runSearch, textSearch } from "./text-search.ts";

/** One opening of the find panel; asking again while it is open makes a new one. */
export interface FindRequest {
  view: EditorView;
  /** Where the editor wants the panel drawn. */
  container: HTMLElement;
  withReplace: boolean;
}

/** Find and replace with a panel of the page's own controls, which `show` draws and takes away. */
export function createFind(show: (request: FindRequest | null) => void) {
  const container = document.createElement("div");
  let request: FindRequest | null = null;
  let hadFocus: HTMLElement | null = null;

  function open(view: EditorView, withReplace: boolean): boolean {
    // Only a panel that opens takes the selected text for its query.
    closeSearchPanel(view);
    request = { view, container, withReplace };
    openSearchPanel(view);
    return true;
  }

  const scope = "editor search-panel";
  const runNow = (command: SearchCommand) => (view: EditorView) => {
    if (getSearchQuery(view.state).valid) void runSearch(view, command);
    else open(view, false);
    return true;
  };
  const extension = [
    textSearch,
    search({
      top: true,
      literal: true,
      scrollToMatch: (range) => EditorView.scrollIntoView(range, { y: "center" }),
      createPanel: (view) => {
        const room = new ResizeObserver(() => makeRoom(view, container.offsetHeight));
        return {
          dom: container,
          top: true,
          // A view that begins anew, as for other line wrapping, takes an open panel out and puts it in again.
          mount() {
            room.observe(container);
            show(request);
            hadFocus?.focus();
          },
          destroy() {
            const focused = document.activeElement as HTMLElement | null;
            hadFocus = container.contains(focused) ? focused : null;
            room.disconnect();
            makeRoom(view, 0);
            show(null);
          },
        };
      },
    }),
    keymap.of([
      { key: "Mod-f", run: (view) => open(view, false), scope },
      { key: "Ctrl-h", run: (view) => open(view, true), scope },
      { key: "F3", run: runNow("findNext"), shift: runNow("findPrevious"), scope, preventDefault: true },
      { key: "Escape", run: closeSearchPanel, scope },
    ]),
  ];
  return { extension, open };
}

/** The panel lies over the text. This lets the first lines be scrolled out from under it, and moves no others. */
function makeRoom(view: EditorView, height: number): void {
  const { scrollDOM, contentDOM } = view;
  const before = contentDOM.scrollHeight;
  scrollDOM.style.setProperty("--find-panel", `${height}px`);
  if (scrollDOM.scrollTop > 0) scrollDOM.scrollTop += contentDOM.scrollHeight - before;
  view.requestMeasure();
}
