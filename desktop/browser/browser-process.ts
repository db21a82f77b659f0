import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { setTimeout } from "node:timers/promises";
import type { DisplayServer } from "../display/display-server.ts";
import { withUtf8 } from "../locale.ts";
import { type FirstWindow, PAGE_ORIGIN, WINDOW_CLASS } from "../types.ts";
import { BrowserConnection } from "./connection.ts";
import { launchCommand } from "./debian-launcher.ts";
import { findBrowser, usableProfile } from "./find-browser.ts";
import { MINIMUM_BROWSER_VERSION } from "./minimum-version.ts";
import { prepareProfile } from "./profile.ts";
import { browserEnded, browserTooOld, missingBrowser, profileInUse, profileNotWritable } from "./start-failures.ts";

const FLAGS = [
  "--remote-debugging-pipe",
  "--no-first-run",
  "--no-default-browser-check",
  "--hide-crash-restore-bubble",
  "--disable-search-engine-choice-screen",
  `--class=${WINDOW_CLASS}`,
  // Otherwise two fingers on a touchpad would magnify the page.
  "--disable-pinch",
  // Pages keep working while their window is covered or minimised.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  // Messages are sent to a page as small scripts. The compilation cache would keep the text of each one in memory.
  // With lazy source positions, the browser parses a whole script again when an error is created in it, to find the
  // error's position. That happens at each start of a page.
  // The larger semi-space lets a page draw itself before the first garbage collection.
  "--js-flags=--no-compilation-cache --no-enable-lazy-source-positions --min-semi-space-size=8",
  "--autoplay-policy=no-user-gesture-required",
  // The browser stores no passwords for the application, so it need not open the user's key ring.
  "--password-store=basic",
  "--use-mock-keychain",
  // Pages need only the core and the loopback address. All other requests, also those that the browser makes by itself,
  // are sent to a proxy that does not exist, so that not even their host names are looked up. The profile's preferences
  // do the same for WebRTC. Rules for the host resolver would work too, but the browser warns about them in each
  // window, except as root, where `--test-type` hides the warning.
  "--proxy-server=http://127.0.0.1:9",
  "--proxy-bypass-list=<-loopback>;127.0.0.1;*.localhost",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--disable-sync",
  "--no-pings",
  "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,HardwareMediaKeyHandling",
];

const MAX_START_ATTEMPTS = 25;

export interface BrowserProcess {
  connection: BrowserConnection;
  displayServer?: DisplayServer;
  /** Opens an application window whose page has this address at first. */
  openWindow(address: string): Promise<void>;
  /** Completes when the browser has ended, for whatever reason. */
  ended: Promise<void>;
  kill(): void;
}

export interface BrowserProcessOptions {
  profileDirectory: string;
  firstWindow?: FirstWindow;
  browserPath?: string;
  devtoolsPort?: number;
}

/**
 * Starts the browser and waits until it answers. `prepare` is called earlier, as soon as commands can be sent. It is
 * called again with another browser if the first one had to end because the profile was still in use.
 */
export async function startBrowser(
  options: BrowserProcessOptions,
  connectDisplay: () => Promise<DisplayServer | undefined>,
  prepare: (browser: BrowserProcess) => void,
): Promise<void> {
  const { firstWindow, devtoolsPort } = options;
  const browserPath = options.browserPath ?? findBrowser();
  if (!browserPath) throw missingBrowser();
  const profileDirectory = usableProfile(browserPath, options.profileDirectory);
  const displayServer = await connectDisplay();
  if (firstWindow) displayServer?.setDarkFrames?.(firstWindow.isDark);
  await prepareProfile(profileDirectory, firstWindow?.isDark).catch((error) => {
    throw profileNotWritable(profileDirectory, error);
  });

  const common = [`--user-data-dir=${profileDirectory}`];
  // As root, the browser runs only without its sandbox. `--test-type` hides the warning about that in each window.
  if (process.getuid?.() === 0) common.push("--no-sandbox", "--test-type");
  const flags = devtoolsPort === undefined ? [...FLAGS] : [...FLAGS, `--remote-debugging-port=${devtoolsPort}`];
  if (firstWindow?.width && firstWindow.height) flags.push(`--window-size=${firstWindow.width},${firstWindow.height}`);
  const environment = browserEnvironment(firstWindow, displayServer?.kind);
  // If the application was killed, its browser may still use the profile for a moment. On Windows the profile does not
  // tell which process that is, so the start is repeated.
  for (
    let starts = 1;
    !(await launch(browserPath, common, flags, environment, (browser) => prepare({ ...browser, displayServer })));
    starts++
  ) {
    if (starts === MAX_START_ATTEMPTS) {
      throw profileInUse(profileDirectory);
    }
    await setTimeout(100);
  }
}

/**
 * Returns false if another browser is already using the profile. The new one has then passed its address on to that one
 * and ended.
 */
async function launch(
  browserPath: string,
  common: string[],
  flags: string[],
  env: NodeJS.ProcessEnv,
  prepare: (browser: BrowserProcess) => void,
): Promise<boolean> {
  // In its own process group, the browser does not receive a Ctrl+C that is typed in the terminal. Only the core does,
  // and it then ends everything in order.
  const detached = process.platform !== "win32";
  // The first window opens together with the browser, which is faster than starting the browser a second time.
  const [program, ...before] = launchCommand(browserPath);
  const child = spawn(program, [...before, ...common, ...flags, `--app=${FIRST_ADDRESS}`], {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    env,
    detached,
  });
  const exitCode = new Promise<number | null>((resolve) => {
    child.on("exit", resolve);
    child.on("error", () => resolve(null));
  });
  let errorText = "";
  (child.stdio[2] as Readable).setEncoding("utf8").on("data", (text) => {
    errorText = (errorText + text).slice(-4000);
  });

  const connection = new BrowserConnection(child.stdio[4] as Readable, child.stdio[3] as Writable);
  const isUp = connection.browser.send("Browser.getVersion");
  isUp.catch(() => {}); // reported below
  prepare({
    connection,
    ended: exitCode.then(() => {}),
    kill: () => void child.kill("SIGKILL"),
    // A second browser process passes the address on to the running browser and ends.
    openWindow: async (address) => {
      await isUp;
      if (address === FIRST_ADDRESS) return;
      const messenger = spawn(program, [...before, ...common, `--app=${address}`], { stdio: "ignore", env, detached });
      // If the running browser has ended by then, the second process would become a browser that nobody controls.
      const kill = () => void messenger.kill();
      void exitCode.then(kill);
      process.once("exit", kill);
      const [code] = await once(messenger, "exit").finally(() => process.off("exit", kill));
      if (code) throw new Error(`the browser opened no window (${code})`);
    },
  });

  const version = await isUp.then(
    ({ product }) => product,
    () => null,
  );
  if (version !== null) {
    if (Number(/\d+/.exec(version)?.[0]) >= MINIMUM_BROWSER_VERSION) return true;
    child.kill("SIGKILL");
    throw browserTooOld(browserPath, version);
  }
  if ((await exitCode) === 0) return false;
  throw browserEnded(browserPath, errorText);
}

function browserEnvironment(firstWindow?: FirstWindow, displayServer?: DisplayServer["kind"]): NodeJS.ProcessEnv {
  return {
    // Under X11, a window has the background colour of this theme until its page is drawn.
    ...(firstWindow && { GTK_THEME: firstWindow.isDark ? "Adwaita:dark" : "Adwaita" }),
    ...withUtf8(process.env),
    // The browser chooses the display server by this variable, which has another value in sessions that were started
    // from a text console.
    ...(displayServer && { XDG_SESSION_TYPE: displayServer }),
  };
}

/** The first address of a new window's page, by which the window is recognised until its own page is loaded. */
export const windowAddress = (id: number) => `${PAGE_ORIGIN}/?window=${id}`;
export const isWindowAddress = (address: string) => address.startsWith(windowAddress(0).slice(0, -1));
const FIRST_ADDRESS = windowAddress(1);
