/**
 * The oldest major version of Chromium that can show the page. The page is built for it, and older browsers are
 * refused.
 */
export const MINIMUM_BROWSER_VERSION = 136;
