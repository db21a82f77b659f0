/** The major version of Chromium that the page is written for. Its build and the check at the start go by it. */
export const MINIMUM_BROWSER_VERSION = 136;
