import { existsSync } from "node:fs";

const LAUNCHER = "/usr/bin/chromium";
const PROGRAM = "/usr/lib/chromium/chromium";
const SETTINGS = "/etc/chromium.d";

/**
 * Reads the browser's flags from the settings, as Debian's launcher does. An administrator may have added some that the
 * graphics card needs.
 */
const START = `
CHROMIUM_FLAGS=
for file in ${SETTINGS}/*; do
  case "$file" in */README | */extensions | *.dpkg*) ;; *) . "$file" ;; esac
done
export CHROME_WRAPPER="$0" CHROME_DESKTOP=chromium.desktop
exec ${PROGRAM} $CHROMIUM_FLAGS "$@"`;

/**
 * Returns the command that starts a browser, without the browser's own arguments. Debian's launcher is skipped, because
 * its checks and extensions are of no use here and take a tenth of the browser's start time.
 */
export const launchCommand = (browserPath: string): [program: string, ...args: string[]] =>
  browserPath === LAUNCHER && [PROGRAM, SETTINGS].every((place) => existsSync(place))
    ? ["/bin/sh", "-c", START, LAUNCHER]
    : [browserPath];
