import { defineConfig } from "vite";
import { MINIMUM_BROWSER_VERSION } from "./desktop/browser/minimum-version.ts";
import { pagePlugins } from "./scripts/page-plugins.ts";

/** The page of a window. The core serves it from dist/renderer as the root of the window's own origin. */
export default defineConfig({
  root: "renderer",
  plugins: pagePlugins(),
  server: { fs: { allow: [".."] } },
  build: {
    outDir: "../dist/renderer",
    emptyOutDir: true,
    target: `chrome${MINIMUM_BROWSER_VERSION}`,
    // The page's security policy allows no data addresses for scripts and fonts.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
  },
});
