/**
 * The interface between the core and the desktop. `startDesktop` in `desktop/desktop.ts` returns the `Desktop`.
 * Functions that do not need the browser, such as those for the single instance, secure storage, error boxes and the
 * trash, have files of their own.
 */

export type Unsubscribe = () => void;

/** The origin of all pages. There is no server behind it: `DesktopOptions.answerRequest` answers the requests. */
export const PAGE_ORIGIN = "https://zyravik.localhost";
/**
 * The name by which desktops find the icon of a window. Under Wayland, the browser derives it from the page's address
 * and the profile. Under X11 it can be chosen, so the same name is used.
 */
export const WINDOW_CLASS = `chrome-${new URL(PAGE_ORIGIN).host}__-Default`;
/** The scheme by which pages load pictures from the disk. `answerRequest` receives these requests as well. */
export const LOCAL_ASSET_SCHEME = "zyravik-local:";

export interface FirstWindow {
  isDark: boolean;
  width?: number;
  height?: number;
}

export interface DesktopOptions {
  /** The browser's own profile. Only one desktop can use it at a time. */
  profileDirectory: string;
  /** The colours and size of the first window until it gets its own. */
  firstWindow?: FirstWindow;
  /** Answers each request that a page sends to `PAGE_ORIGIN` or `LOCAL_ASSET_SCHEME`. */
  answerRequest(request: PageRequest): PageResponse | Promise<PageResponse>;
  /**
   * The source of a function `(port: PagePort) => void`. It runs in the main frame each time a page is loaded, before
   * the page's own scripts. The port is the only connection between the page and the core.
   */
  bridgeScript: string;
  /** Whether a page may go to this address. Any other navigation is stopped, and the page stays as it is. */
  isOwnPage(address: string): boolean;
  /**
   * Called with the address of each navigation that was stopped, and of each new window that a page has tried to open.
   * The id is that of the page's window.
   */
  openOutside(address: string, windowId: number): void;
  /**
   * Called when the browser has ended and several attempts to show its windows in another one have failed. The windows
   * wait for the answer. If it is false, or if this function is missing, they are closed.
   */
  mayTryAgain?(failure?: Error): Promise<boolean>;
  /**
   * Called when the user logs out. Resolve with false to keep the desktop's session. Not every desktop asks: if it does
   * not, only `onDisplayEnded` is called. The signal tells that the logout has been cancelled meanwhile.
   */
  mayEndSession?(withdrawn: AbortSignal): Promise<boolean>;
  /** Called when the display ends, as after a logout. Nothing can be shown or asked any more. */
  onDisplayEnded?(): void;
  /** The icon of message boxes. The application's pages have their own. */
  iconPath?: string;
  /** The browser to use instead of the one that is found. */
  browserPath?: string;
  /** A port on 127.0.0.1 where developer tools can reach the pages (0 chooses a free one). Without it none is open. */
  devtoolsPort?: number;
  /**
   * Receives messages for the debug log, about what the system does not support and about failures in the background.
   */
  log?(message: string): void;
}

/**
 * The rules for the page of one window. The application's pages use those in `DesktopOptions`, message boxes their own.
 */
export type PageRules = Pick<DesktopOptions, "answerRequest" | "bridgeScript" | "isOwnPage" | "openOutside">;

/** Explains why `startDesktop` cannot show windows, in one line that says what is missing and which command helps. */
export class DesktopMissingError extends Error {
  override name = "DesktopMissingError";
  readonly chinese: string;

  constructor({ english, chinese }: { english: string; chinese: string }) {
    super(english);
    this.chinese = chinese;
  }
}

/** There is no display, or it does not answer. */
export class DisplayMissingError extends DesktopMissingError {}

export interface PageRequest {
  url: string;
  method: string;
  headers: Record<string, string>;
  /** The `AppWindow.id` of the page that has sent the request. */
  windowId: number;
}

export interface PageResponse {
  status: number;
  headers?: Record<string, string>;
  /** At most `MAX_RESPONSE_BYTES` long. */
  body?: string | Uint8Array;
  /** The body in base64, as bytes. It is used instead of `body` if it is already available in that form. */
  encodedBody?: Uint8Array;
}
export const MAX_RESPONSE_BYTES = 64 * 1024 * 1024;

/** The page's end of the connection to the core. Messages keep their order in both directions, whatever their size. */
export interface PagePort {
  send(text: string): void;
  /** Called for each message sent by `AppWindow.send`. Messages that arrive before it is set are kept until then. */
  onMessage: ((text: string) => void) | null;
  /**
   * Returns the path of a dropped or chosen file or folder. It is "" for a file that has none, and until the desktop
   * has found it, which takes a moment after the drop or the choice. Ask the core for everything else: reading even the
   * size of the `File` would block the page until the drive answers.
   */
  pathForFile(file: File): string;
}

export interface Desktop {
  /** Completes when the browser has started. Fails with a `DesktopMissingError` if no browser can show windows. */
  readonly started: Promise<void>;
  /** Opens a window without a page. Attach the listeners, then call its `load`. */
  createWindow(options: WindowOptions): Promise<AppWindow>;
  /** All windows that are not destroyed, oldest first. */
  readonly windows: readonly AppWindow[];
  /** Shows a box and returns the index of the chosen button. */
  showMessageBox(options: MessageBoxOptions): Promise<number>;
  /** Each picker returns null if the user cancels, and fails with a clear text if the system has no picker. */
  pickFile(options?: PickerOptions): Promise<string | null>;
  /** Returns nothing if the user cancels, and null if the system has no picker. */
  pickFiles(options?: PickerOptions): Promise<string[] | null>;
  pickFolder(options?: Pick<PickerOptions, "owner" | "title">): Promise<string | null>;
  pickFileOrFolder(options?: PickerOptions): Promise<string | null>;
  pickSavePath(options?: PickerOptions & { defaultPath?: string }): Promise<string | null>;
  /** Both use the page of the given window, which should be the one with the focus, or any other page without it. */
  readClipboard(asking?: AppWindow): Promise<string>;
  writeClipboard(text: string, asking?: AppWindow): Promise<void>;
  /** Returns null, and logs why, if the system has no place for tray icons. */
  createTray(options: TrayOptions): Promise<Tray | null>;
  /** Has the system draw dark or light frames around the windows, if it can do both. */
  setDarkFrames(isDark: boolean): void;
  /** The displays, the primary one first. */
  displays(): Promise<Display[]>;
  /** Empties the `localStorage` of the pages, even if no window is open. */
  clearPageStorage(): Promise<void>;
  /** Destroys all windows and ends the browser. Completes within two seconds and never fails. */
  close(): Promise<void>;
}

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Display {
  bounds: Bounds;
  /** What panels and docks leave free. */
  workArea: Bounds;
  /** How many of the display's own pixels each of ours takes, in width and height. */
  scale: number;
}

export interface WindowOptions {
  title: string;
  /** Outer size, frame included. */
  width: number;
  height: number;
  /** Without a position the system chooses one. */
  position?: { x: number; y: number };
  /** The window whose page has asked for this one. That page is not busy, so the new window is opened from there. */
  opener?: AppWindow;
  minWidth?: number;
  minHeight?: number;
  /** As "#rrggbb", shown until the page has drawn itself. */
  backgroundColor?: string;
}

export type WindowState = "normal" | "minimized" | "maximized" | "fullscreen";

export interface WindowEvents {
  /**
   * A message from the page's port. `senderUrl` is the address of the main frame, because no other frame can send any.
   * Pass `documentId` to `send` to answer only the document that has sent the message.
   */
  message: [text: string, senderUrl: string, documentId: number];
  /** The user asks to close the window. It stays until `destroy` is called. */
  closeRequested: [];
  /** The window has closed, for whatever reason. This is its last event, and it is also sent after `destroy`. */
  closed: [];
  /** Sent for every step of a gesture and for changes made by the program. */
  moved: [];
  resized: [];
  stateChanged: [state: WindowState];
  /** The page has asked for one of its files. */
  fileRequested: [];
  /** The page has loaded. Sent again after each reload. */
  ready: [];
  /** The page's document is gone, because it has crashed or another one is replacing it. */
  documentGone: [];
  loadFailed: [reason: string];
  /**
   * The page's process has ended, or the whole browser, which is then started again. Call `load` to show the page
   * again.
   */
  crashed: [];
  /** The page has not answered for ten seconds. Until it does, the window's close button does nothing. */
  unresponsive: [];
  /** The page answers again, or is gone. */
  responsive: [];
  /** A frame in the page has not answered for ten seconds, although the page itself may still answer. */
  frameHung: [];
  /**
   * A frame has tried to navigate the whole window to this address, as a link in it does. The window has stayed on its
   * page.
   */
  frameLink: [address: string];
  /** A line that the page wrote to its console. */
  console: [level: "debug" | "info" | "warning" | "error", text: string];
}

/** Calls on a destroyed window do nothing. */
export interface AppWindow {
  /** Identifies the window and its page in this process. It stays the same when the page is loaded again. */
  readonly id: number;
  readonly isDestroyed: boolean;
  /** The page's current address, or "" before the first `load` and after the browser has ended. */
  readonly url: string;
  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): Unsubscribe;

  /** Loads a page of `PAGE_ORIGIN`, given as its path with query ("/?child=1"). */
  load(path: string): Promise<void>;
  /**
   * Sends a message to the page's port, in order. It is dropped if the page is loaded again before it arrives, or if
   * the document that `documentId` names is gone.
   */
  send(text: string, documentId?: number): void;
  /**
   * How much of what was sent the page has not yet acknowledged. Before sending more bulk data, wait for `caughtUp`.
   */
  readonly unreadBytes: number;
  /** Completes when `unreadBytes` is at most `maxBytes`, or when the page or its window is gone. */
  caughtUp(maxBytes?: number): Promise<void>;

  setTitle(title: string): void;
  bounds(): Promise<Bounds>;
  /** Changes only the given values. */
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  /** Sets the height of the page's area, without the window's frame. */
  setContentHeight(height: number): Promise<void>;
  readonly minimumSize: { width: number; height: number };
  state(): Promise<WindowState>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  setFullScreen(isFullScreen: boolean): Promise<void>;
  /** Returns a minimised, maximised or full-screen window to its normal size. */
  restore(): Promise<void>;
  /** Brings the window to the front, even if it is minimised, and gives it the focus. */
  focus(): Promise<void>;
  /** Keeps the next windows of this process above this one, even if it is always on top. */
  stayBelow(processId: number): void;
  /** Closes the window at once, without asking the user. */
  destroy(): void;
}

export interface MessageBoxOptions {
  type: "info" | "question" | "warning" | "error";
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** The index of the button that Enter presses. By default it is the first one. */
  defaultButton?: number;
  /** The answer if the box is dismissed. By default it is the last button. */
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
  /** Says what the choice is for. The next picker with the same title begins where something was last chosen. */
  title?: string;
  filters?: FileFilter[];
  /** Where the first one begins, if it exists, as seen from the home folder. */
  startFolder?: string;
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
 * Encrypts texts with a key of the user's. The key is stored in the system's key ring or, without one, in a file that
 * only this user can read.
 */
export interface SecureStorage {
  readonly isAvailable: boolean;
  /** The key ring has not answered yet, usually because it is asking the user for its password. */
  readonly isBeingOpened: boolean;
  /** Asks a key ring that has stayed locked once more, or waits for the answer to the current request. */
  retry(): Promise<void>;
  /**
   * Continues with a key in a file. What was encrypted with the key ring's key can be decrypted only when the key ring
   * is available again.
   */
  giveUpKeyRing(): Promise<void>;
  encrypt(text: string): Buffer;
  /** Throws for bytes that were not made by `encrypt` for this user. */
  decrypt(bytes: Uint8Array): string;
}

/** The files of the running program. */
export interface Installation {
  /** False if the program runs from its source directory. */
  readonly isInstalled: boolean;
  /** The program that the user starts. */
  readonly executablePath: string;
  /** The folder that holds `main`, `bridge` and the page's bundle in `dist`. */
  readonly applicationDirectory: string;
  /** The folder with icons, pictures and keys. */
  readonly resourcesDirectory: string;
  readonly version: string;
}
