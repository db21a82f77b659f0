/**
 * What the core may ask of the desktop. `startDesktop` in `desktop/desktop.ts` gives the `Desktop`; what works without
 * the browser (single instance, secure storage, error box, trash, opening things) can be imported from its own file too.
 */

export type Unsubscribe = () => void;

/** Every page lives under this one address; no server answers there, only `DesktopOptions.answerRequest`. */
export const PAGE_ORIGIN = "https://zyravik.localhost";
/**
 * By this name desktops find the icon of a window. Under Wayland the browser makes it of the address and the profile; under
 * X11 it can be told.
 */
export const WINDOW_CLASS = `chrome-${new URL(PAGE_ORIGIN).host}__-Default`;
/** Pictures from the disk reach the pages under this scheme; `answerRequest` gets these requests as well. */
export const LOCAL_ASSET_SCHEME = "zyravik-local:";

export interface FirstWindow {
  isDark: boolean;
  width?: number;
  height?: number;
}

export interface DesktopOptions {
  /** The browser's own profile. Only one desktop can use it at a time. */
  profileDirectory: string;
  /** What the browser shows until the first window's own size and page are there. */
  firstWindow?: FirstWindow;
  /** Answers each request that a page sends to `PAGE_ORIGIN` or `LOCAL_ASSET_SCHEME`, with the headers it wants. */
  answerRequest(request: PageRequest): PageResponse | Promise<PageResponse>;
  /**
   * The text of a function `(port: PagePort) => void`. It runs in the main frame of every page, on each load, before
   * the page's first own script; its port is the only way between page and core.
   */
  bridgeScript: string;
  /** Whether a page may go to this address. Any other navigation is stopped, and the page stays as it is. */
  isOwnPage(address: string): boolean;
  /** Receives the address of each stopped navigation and of each new window that a page asked for (never granted). */
  openOutside(address: string): void;
  /**
   * Asked when the browser has ended and none comes up to show the windows again, though it was tried several times.
   * Until it answers, the windows wait. Without a yes they close.
   */
  mayTryAgain?(failure?: Error): Promise<boolean>;
  /** The picture of the boxes; a page brings its own. */
  iconPath?: string;
  /** A browser to use instead of the one that is found. */
  browserPath?: string;
  /** A port on 127.0.0.1 where developer tools can reach the pages (0 chooses a free one). Without it none is open. */
  devtoolsPort?: number;
  /** Technical messages about what the system does not offer or what went wrong beside a call. */
  log?(message: string): void;
}

/** How one window is served: the application's pages get what the core gives, our own boxes something else. */
export type PageRules = Pick<DesktopOptions, "answerRequest" | "bridgeScript" | "isOwnPage" | "openOutside">;

/** Why `startDesktop` cannot show windows: one line that says what is missing and which command helps. */
export class DesktopMissingError extends Error {
  override name = "DesktopMissingError";
  readonly chinese: string;

  constructor({ english, chinese }: { english: string; chinese: string }) {
    super(english);
    this.chinese = chinese;
  }
}

/** There is no screen, or none that answers. */
export class DisplayMissingError extends DesktopMissingError {}

export interface PageRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  /** The page that asks, as `AppWindow.id`. */
  windowId: number;
}

export interface PageResponse {
  status: number;
  headers?: Record<string, string>;
  /** Whole, at most `MAX_RESPONSE_BYTES`. */
  body?: string | Uint8Array;
  /** The body in base64, where that is at hand. */
  encodedBody?: string;
}
export const MAX_RESPONSE_BYTES = 64 * 1024 * 1024;

/** What the bridge script gets in the page. Messages keep their order in both directions, whatever their size. */
export interface PagePort {
  send(text: string): void;
  /** Called for each message of `AppWindow.send`. Messages that arrive before it is set wait for it. */
  onMessage: ((text: string) => void) | null;
  /**
   * The path of a file or folder from a drop or a file chooser; "" when it has none. Ask the core for all else: for the
   * size of such an object the page would stand still until the drive answers.
   */
  pathForFile(file: File): string;
}

export interface Desktop {
  /** Settles when the browser answers; fails with a `DesktopMissingError` when there is none to show windows with. */
  readonly started: Promise<void>;
  /** Makes a window without a page; attach listeners, then call its `load`. */
  createWindow(options: WindowOptions): Promise<AppWindow>;
  /** All windows that are not destroyed, oldest first. */
  readonly windows: readonly AppWindow[];
  /** Shows a box and gives the index of the chosen button. */
  showMessageBox(options: MessageBoxOptions): Promise<number>;
  /** Each picker gives null when the user cancels, and fails with a clear text where the system has no picker. */
  pickFile(options?: PickerOptions): Promise<string | null>;
  pickFolder(options?: Pick<PickerOptions, "owner" | "title">): Promise<string | null>;
  pickFileOrFolder(options?: PickerOptions): Promise<string | null>;
  pickSavePath(options?: PickerOptions & { defaultPath?: string }): Promise<string | null>;
  /** Both work through the window that asks, as a rule the one with the focus; without it through any other. */
  readClipboard(asking?: AppWindow): Promise<string>;
  writeClipboard(text: string, asking?: AppWindow): Promise<void>;
  /** Gives null, and logs why, where the system has no place for tray icons. */
  createTray(options: TrayOptions): Promise<Tray | null>;
  /** The displays, the primary one first. */
  displays(): Promise<Display[]>;
  /** Empties the key-value storage of the pages; works without a window too. */
  clearPageStorage(): Promise<void>;
  /** Destroys every window and ends the browser. Settles within two seconds, and never fails. */
  close(): Promise<void>;
}

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** `workArea` is what panels and docks leave free. */
export interface Display {
  bounds: Bounds;
  workArea: Bounds;
}

export interface WindowOptions {
  title: string;
  /** Outer size, frame included. */
  width: number;
  height: number;
  /** Without a position the system chooses one. */
  position?: { x: number; y: number };
  /** The window that asks for it. It is not busy, so the new one opens from there. */
  opener?: AppWindow;
  minWidth?: number;
  minHeight?: number;
  /** As "#rrggbb", shown until the page has drawn itself. */
  backgroundColor?: string;
}

export type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

export interface WindowEvents {
  /**
   * A message from the page's port. `senderUrl` is the address of the frame that sent it; only main frames can.
   * `documentId` names the document, for an answer that concerns no other.
   */
  message: [text: string, senderUrl: string, documentId: number];
  /** The user asks to close the window. It stays until `destroy` is called. */
  closeRequested: [];
  /** The window has gone, in whatever way. Comes once, last of all, also after `destroy`. */
  closed: [];
  /** Sent for every step of a gesture and for changes made by the program. */
  moved: [];
  resized: [];
  stateChanged: [state: WindowState];
  /** The page has asked for one of its files. */
  fileRequested: [];
  /** The page has loaded and drawn itself; comes again after each reload. */
  ready: [];
  /** The page's document has ended: it crashed, or the next one has begun to take its place. */
  documentGone: [];
  loadFailed: [reason: string];
  /** The page's process ended, or the whole browser, which is then started anew; `load` brings the page back. */
  crashed: [];
  /** The page has not answered for ten seconds. Until it does, the window's close button does nothing. */
  unresponsive: [];
  /** That is over: the page answers again, or has gone. */
  responsive: [];
  /** A frame in the page has not answered for ten seconds, while the page itself may. */
  frameHung: [];
  /** A frame wants the whole window to go to this address, and the window stays: somebody has followed a link there. */
  frameLink: [address: string];
  /** A line that the page wrote to its console. */
  console: [level: "debug" | "info" | "warning" | "error", text: string];
}

/** Calls on a destroyed window do nothing. */
export interface AppWindow {
  /** Names the window and its page, unique in this process; stays the same when the page is loaded again. */
  readonly id: number;
  readonly isDestroyed: boolean;
  /** The page's current address, "" before the first `load` and after an end of the browser. */
  readonly url: string;
  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): Unsubscribe;

  /** Loads a page of `PAGE_ORIGIN`, given as its path with query ("/?child=1"). */
  load(path: string): Promise<void>;
  /**
   * Sends a message to the page's port, in order. What is still in flight when the page is loaded again is dropped, and
   * so is what is meant for a document that has gone.
   */
  send(text: string, documentId?: number): void;
  /** How much of what was sent the page has not yet acknowledged. Whoever sends in floods waits for `caughtUp`. */
  readonly unreadBytes: number;
  /** Settles once `unreadBytes` is at most `maxBytes`, or the window or its page has gone. */
  caughtUp(maxBytes?: number): Promise<void>;

  setTitle(title: string): void;
  bounds(): Promise<Bounds>;
  /** What is left out stays as it is. */
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  /** Changes the size of the page's area; the frame comes on top. */
  setContentHeight(height: number): Promise<void>;
  readonly minimumSize: { width: number; height: number };
  state(): Promise<WindowState>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  setFullScreen(isFullScreen: boolean): Promise<void>;
  /** Back from minimised, maximised or full screen to the normal size. */
  restore(): Promise<void>;
  /** Brings the window in front of all others, also when it was minimised, and gives it the focus. */
  focus(): Promise<void>;
  /** Closes the window at once, without a question. */
  destroy(): void;
}

export interface MessageBoxOptions {
  type: "info" | "question" | "warning" | "error";
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** Index of the button that Enter presses; the first without it. */
  defaultButton?: number;
  /** The answer when the box is dismissed; the last button without it. */
  cancelButton?: number;
  /** Dismisses the box. */
  signal?: AbortSignal;
  owner?: AppWindow;
}

export interface FileFilter {
  name: string;
  /** Without the dot; "*" stands for every file. */
  extensions: string[];
}

export interface PickerOptions {
  /** Says what the choice is for. */
  title?: string;
  filters?: FileFilter[];
  owner?: AppWindow;
}

export interface TrayOptions {
  iconPath: string;
  tooltip: string;
  items: ({ label: string; onClick(): void } | "separator")[];
  onDoubleClick(): void;
}

export interface Tray {
  destroy(): void;
}

export interface SingleInstance {
  release(): void;
}

/**
 * One key per user lies in the system's key ring or, without one, in a file that only this user can read; all else
 * happens in memory, at once.
 */
export interface SecureStorage {
  readonly isAvailable: boolean;
  /** The key ring has not answered yet, as a rule because it is asking the user for its password. */
  readonly isBeingOpened: boolean;
  /** Asks a key ring again that stayed locked, or waits for the answer to a question that is still open. */
  retry(): Promise<void>;
  /** Goes on with a key in a file. What the ring's key has sealed opens again only when the ring is back. */
  giveUpKeyRing(): Promise<void>;
  encrypt(text: string): Buffer;
  /** Throws for bytes that were not made by `encrypt` for this user. */
  decrypt(bytes: Uint8Array): string;
}

/** Where the running program's parts lie. */
export interface Installation {
  /** False when it runs from its source tree. */
  readonly isInstalled: boolean;
  /** What the user starts. */
  readonly executablePath: string;
  /** The folder that holds `main`, `bridge` and the page's bundle in `dist`. */
  readonly applicationDirectory: string;
  /** The folder with icons, pictures and keys. */
  readonly resourcesDirectory: string;
  readonly version: string;
}
