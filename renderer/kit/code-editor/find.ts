import { closeSearchPanel, findNext, findPrevious, openSearchPanel, search } from "@codemirror/search";
import { EditorView, keymap } from "@codemirror/view";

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

  function open(view: EditorView, withReplace: boolean): boolean {
    // Only a panel that opens takes the selected text for its query.
    closeSearchPanel(view);
    openSearchPanel(view);
    show({ view, container, withReplace });
    return true;
  }

  const scope = "editor search-panel";
  const extension = [
    search({
      top: true,
      literal: true,
      createPanel: (view) => {
        const room = new ResizeObserver(() => makeRoom(view, container.offsetHeight));
        return {
          dom: container,
          top: true,
          mount() {
            room.observe(container);
            show({ view, container, withReplace: false });
          },
          destroy() {
            room.disconnect();
            makeRoom(view, 0);
            show(null);
          },
        };
      },
      scrollToMatch: (range) => EditorView.scrollIntoView(range, { y: "center" }),
    }),
    keymap.of([
      { key: "Mod-f", run: (view) => open(view, false), scope },
      { key: "Ctrl-h", run: (view) => open(view, true), scope },
      { key: "F3", run: findNext, shift: findPrevious, scope, preventDefault: true },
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
