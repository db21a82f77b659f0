import { SearchAddon } from "@xterm/addon-search";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { type ITerminalInitOnlyOptions, Terminal } from "@xterm/xterm";
import widgetStyles from "@xterm/xterm/css/xterm.css?inline";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { logDebug } from "../state/page-log.ts";
import { findSessionTab } from "../state/tabs.ts";
import { gatherAnswers } from "./answers.ts";
import { createBell } from "./bell.ts";
import { copySelection } from "./clipboard.ts";
import { reduceRendering } from "./drawing.ts";
import { speedUpPrinting } from "./fast-print.ts";
import { followOutputAtBottom } from "./follow-output.ts";
import { followShell } from "./follow-shell.ts";
import { createGraphicsSwitch, graphics } from "./graphics.ts";
import { installImeFallback } from "./ime-input.ts";
import { createLinkHandler } from "./links.ts";
import { limitOutput } from "./output-limits.ts";
import { replaceControlCharacters } from "./sent-text.ts";
import { followSessionStatus } from "./session-status.ts";
import { primeTerminalSnapshot, takeTerminalSnapshot, terminalInstanceMap } from "./terminal-cache.ts";
import { createTerminalGrid } from "./terminal-grid.ts";
import { createTerminalInput, pasteIntoTerminal } from "./terminal-input.ts";
import ownStyles from "./terminal-screen.css?inline";
import { createTerminalRecorder } from "./terminal-snapshot.ts";
import { checkWidgetInternals } from "./widget-internals.ts";
import { terminalSettings, widgetOptions } from "./widget-options.ts";
import { createTerminalWriteScheduler } from "./write-scheduler.ts";

const DEFAULT_SCROLLBACK_LINES = 10_000;

const styles = new CSSStyleSheet();
styles.replaceSync(widgetStyles + ownStyles);

export interface TerminalScreen {
  widget: Terminal;
  /** Settles once the terminal is drawn, and can take the focus. */
  opened: Promise<void>;
  /** Writes output, in order; settles once the terminal has it. */
  write(text: string): Promise<void>;
  fitNow(): void;
  /**
   * Whether the text glows. Called again for each terminal that comes to the front, so that it uses the fastest way of
   * drawing.
   */
  setGlow(isGlowing: boolean): void;
  /** Ends the terminal. Its text stays for another one of the session, as long as the session has a tab. */
  dispose(): void;
}

/**
 * The terminal of a session. It takes in what the session prints from its first moment, and is drawn once its pane has
 * a size: a hidden one gets that when it is first shown.
 */
export function createTerminalScreen(sessionId: string, host: HTMLElement): TerminalScreen {
  const pane = createShadowTree(host);
  const snapshot = takeTerminalSnapshot(sessionId);
  const { widget, search, linkHandler } = createWidget(snapshot?.size);

  const output = createTerminalWriteScheduler(limitOutput(widget));
  const { write, capture } = createTerminalRecorder(widget, output);
  const replayed = snapshot && write(snapshot.text);
  let isReplaying = replayed !== undefined;
  void replayed?.then(() => {
    isReplaying = false;
  });
  const stopFollowing = followSessionStatus(sessionId, widget, output, snapshot);

  const shell = followShell(sessionId, widget);
  const input = createTerminalInput(sessionId, widget);
  // While the snapshot is replayed, the terminal answers queries that programs sent long ago. They have their answers,
  // and a shell would take these for typed keys.
  widget.onData(input);
  gatherAnswers(
    widget,
    output.isDraining,
    (answers) => isReplaying || window.zyravik.ssh.write(sessionId, answers, true),
  );
  // Older programs are told of the mouse by bytes. Beyond column and row 95 these are no characters, and get lost.
  widget.onBinary((report) => isAscii(report) && input(report));
  widget.onWriteParsed(() => host.toggleAttribute("data-full-screen", isInFullScreen(widget)));
  const ring = createBell(host);
  widget.onBell(() => isReplaying || ring());
  widget.onSelectionChange(() => {
    // The find bar selects its matches too, but then it has the focus.
    const isOwnSelection = document.activeElement === host;
    const isWanted = terminalSettings(useAppStore.getState()).copyOnSelect;
    if (isOwnSelection && isWanted) {
      void copySelection(widget, "terminal-copy-select", "terminal-copy-select-error");
    }
  });
  // A terminal that is hidden under the pointer gets no event that the pointer has left it.
  pane.addEventListener("focusout", linkHandler.leave);
  const paste = (event: ClipboardEvent) => pasteEvent(widget, event);
  pane.addEventListener("paste", paste, { capture: true });

  const opened = Promise.withResolvers<void>();
  let switchGraphics: ((isWanted: boolean) => void) | undefined;
  const grid = createTerminalGrid(sessionId, widget, pane, replayed, (fitNow) => {
    checkWidgetInternals(widget);
    reduceRendering(widget, output.isDraining);
    installImeFallback(widget, (text) => {
      widget.scrollToBottom();
      input(replaceControlCharacters(text));
    });
    switchGraphics = createGraphicsSwitch(widget, fitNow);
    // A glow is only possible when the page draws the text.
    switchGraphics(!terminalSettings(useAppStore.getState()).textShadow);
    opened.resolve();
    logDebug("TERMINAL", `opened ${sessionId}`);
    logDebug("GPU", `${graphics.isAdapter ? "WebGL" : "DOM"} | ${graphics.description}`);
  });

  const { reportSize, fitNow } = grid;
  terminalInstanceMap.set(sessionId, {
    widget,
    search,
    output,
    capture,
    noteLine: shell.noteLine,
    reportSize,
    fitNow,
  });

  return {
    widget,
    opened: opened.promise,
    write,
    fitNow,
    setGlow: (isGlowing) => switchGraphics?.(!isGlowing),
    dispose() {
      stopFollowing();
      shell.dispose();
      linkHandler.leave();
      grid.dispose();
      pane.removeEventListener("paste", paste, { capture: true });
      terminalInstanceMap.delete(sessionId);
      const keepText = async () => {
        if (!hasTab(sessionId)) return;
        const last = await capture();
        if (hasTab(sessionId)) primeTerminalSnapshot(sessionId, last);
      };
      void keepText().finally(() => {
        output.dispose();
        widget.dispose();
        pane.remove();
      });
    },
  };
}

function createWidget(size?: ITerminalInitOnlyOptions) {
  const state = useAppStore.getState();
  const widget = new Terminal({
    ...widgetOptions(state),
    scrollback: terminalSettings(state).scrollback || DEFAULT_SCROLLBACK_LINES,
    cols: 120,
    rows: 40,
    allowProposedApi: true, // for the widths of characters
    allowTransparency: true,
    logLevel: "off", // it would report each malformed sequence, and binary output is full of them
    ...size,
  });
  const search = new SearchAddon();
  widget.loadAddon(search);
  const linkHandler = createLinkHandler(widget);
  widget.options.linkHandler = linkHandler;
  widget.loadAddon(new WebLinksAddon(linkHandler.activate));
  widget.loadAddon(new Unicode11Addon());
  widget.unicode.activeVersion = "11";
  speedUpPrinting(widget);
  followOutputAtBottom(widget);
  return { widget, search, linkHandler };
}

function pasteEvent(widget: Terminal, event: ClipboardEvent): void {
  event.preventDefault();
  event.stopPropagation();
  pasteIntoTerminal(widget, event.clipboardData?.getData("text/plain") ?? "");
}

const isAscii = (text: string): boolean => !/[^\p{ASCII}]/u.test(text);

const hasTab = (sessionId: string): boolean => findSessionTab(useConnectionStore.getState(), sessionId) !== undefined;

/**
 * A flood of output replaces every row of the terminal in every frame. Inside a shadow tree these changes affect
 * neither the page's style sheets nor its mutation observers.
 */
function createShadowTree(host: HTMLElement): HTMLElement {
  const tree = host.shadowRoot ?? host.attachShadow({ mode: "open", delegatesFocus: true });
  tree.adoptedStyleSheets = [styles];
  const pane = document.createElement("div");
  pane.className = "screen";
  tree.append(pane);
  return pane;
}

/**
 * Some, such as top and the pager of git, stay on the shell's screen. Like a shell that edits a line they may ask for
 * the other codes of the arrow keys, but a shell wants pasted text marked too.
 */
function isInFullScreen({ buffer, modes }: Terminal): boolean {
  return buffer.active.type === "alternate" || (modes.applicationCursorKeysMode && !modes.bracketedPasteMode);
}
