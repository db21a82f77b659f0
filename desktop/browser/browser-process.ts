import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { setTimeout } from "node:timers/promises";
import { type FirstWindow, PAGE_ORIGIN, WINDOW_CLASS } from "../types.ts";
import { BrowserConnection } from "./connection.ts";
import { launchCommand } from "./debian-launcher.ts";
import { type DisplayServer, findDisplayServer } from "./display-server.ts";
import { findBrowser } from "./find-browser.ts";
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
  // Work goes on in windows that are covered or minimised.
  "--disable-background-timer-throttling",
  "--disable-renderer-backgrounding",
  "--disable-backgrounding-occluded-windows",
  // Messages reach a page as small scripts. The cache would keep the text of each of them for good.
  // And to tell where an error was made, the browser would parse the whole script once more that made it. We listen to
  // errors, so it would do that at the first one, which each start of a page brings.
  // The first picture comes sooner when no garbage has to be collected before it.
  "--js-flags=--no-compilation-cache --no-enable-lazy-source-positions --min-semi-space-size=8",
  "--autoplay-policy=no-user-gesture-required",
  // The browser keeps no secrets for us, so it need not open the user's key ring.
  "--password-store=basic",
  "--use-mock-keychain",
  // The pages need nothing but the core and this computer's loopback address. Whatever else the browser asks for by itself,
  // now or in a later version, goes to a proxy that does not exist, which also leaves every name without a look-up.
  // The profile's preferences say the same for WebRTC. Rules for the resolver would do, but the browser warns about them
  // in each window of an ordinary account.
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
  /** Where the system has two kinds: the one that shows the windows. */
  displayServer?: DisplayServer;
  /** Opens an application window; its page shows up with this address. */
  openWindow(address: string): Promise<void>;
  /** Settles when the browser has ended, in whatever way. */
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
 * Starts the browser and waits until it answers. `prepare` gets it earlier, as soon as it can be told what to do; when a
 * former browser is still there, it gets another one later.
 */
export async function startBrowser(
  options: BrowserProcessOptions,
  prepare: (browser: BrowserProcess) => void,
): Promise<void> {
  const { profileDirectory, firstWindow, devtoolsPort } = options;
  const browserPath = options.browserPath ?? findBrowser();
  if (!browserPath) throw missingBrowser();
  const displayServer = await findDisplayServer();
  await prepareProfile(profileDirectory, firstWindow?.isDark).catch((error) => {
    throw profileNotWritable(profileDirectory, error);
  });

  const common = [`--user-data-dir=${profileDirectory}`];
  // As root the browser refuses its sandbox, and would then warn about that in every window.
  if (process.getuid?.() === 0) common.push("--no-sandbox", "--test-type");
  const flags = devtoolsPort === undefined ? [...FLAGS] : [...FLAGS, `--remote-debugging-port=${devtoolsPort}`];
  if (firstWindow?.width && firstWindow.height) flags.push(`--window-size=${firstWindow.width},${firstWindow.height}`);
  const environment = browserEnvironment(firstWindow, displayServer);
  // Where a profile does not name its browser, that of an application that was killed can still hold it for a moment.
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

/** False when a browser with this profile runs already: the new one has then told it so, and ended. */
async function launch(
  browserPath: string,
  common: string[],
  flags: string[],
  env: NodeJS.ProcessEnv,
  prepare: (browser: BrowserProcess) => void,
): Promise<boolean> {
  // In a process group of its own an interrupt typed in the terminal reaches only the core, which ends things in order.
  const detached = process.platform !== "win32";
  // The first window comes with the browser, which is sooner than by a second start.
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
    // A second start hands its address over to the running browser and ends.
    openWindow: async (address) => {
      await isUp;
      if (address === FIRST_ADDRESS) return;
      const messenger = spawn(program, [...before, ...common, `--app=${address}`], { stdio: "ignore", env, detached });
      // When the running browser ends meanwhile, this start would become a browser itself.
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

function browserEnvironment(firstWindow?: FirstWindow, displayServer?: DisplayServer): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG, ...others } = process.env;
  const hasLanguage = !["", "C", "POSIX"].includes(LC_ALL || LC_CTYPE || LANG || "");
  return {
    // Under X11 an empty window has the colour of this theme.
    ...(firstWindow && { GTK_THEME: firstWindow.isDark ? "Adwaita:dark" : "Adwaita" }),
    // Without a language of its own a system knows only ASCII, and the browser would lose all other names of files.
    ...(hasLanguage ? process.env : { ...others, LC_CTYPE: "C.UTF-8" }),
    // By this the browser chooses, and a session that was started from a console has another value.
    ...(displayServer && { XDG_SESSION_TYPE: displayServer }),
  };
}

/** The address under which a new window's page shows up, before its own page is loaded. */
export const windowAddress = (id: number) => `${PAGE_ORIGIN}/?window=${id}`;
export const isWindowAddress = (address: string) => address.startsWith(windowAddress(0).slice(0, -1));
const FIRST_ADDRESS = windowAddress(1);
