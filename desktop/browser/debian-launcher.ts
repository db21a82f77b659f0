import { existsSync } from "node:fs";

const LAUNCHER = "/usr/bin/chromium";
const PROGRAM = "/usr/lib/chromium/chromium";
const SETTINGS = "/etc/chromium.d";

/** Everything that Debian's launcher takes from its settings, which an administrator may need for a graphics card. */
const START = `
CHROMIUM_FLAGS=
for file in ${SETTINGS}/*; do
  case "$file" in */README | */extensions | *.dpkg*) ;; *) . "$file" ;; esac
done
export CHROME_WRAPPER="$0" CHROME_DESKTOP=chromium.desktop
exec ${PROGRAM} $CHROMIUM_FLAGS "$@"`;

/**
 * The program that starts a browser, and what comes before the browser's own arguments. Debian's launcher needs a tenth
 * of the browser's start for checks and extensions that do not concern our windows.
 */
export const launchCommand = (browserPath: string): [program: string, ...args: string[]] =>
  browserPath === LAUNCHER && [PROGRAM, SETTINGS].every((place) => existsSync(place))
    ? ["/bin/sh", "-c", START, LAUNCHER]
    : [browserPath];
