import path from "node:path";
import react from "@vitejs/plugin-react";
import type { Plugin } from "vite";

const RUNTIME = path.resolve(import.meta.dirname, "../renderer/kit/jsx-runtime.ts");

/** Has our views make their elements with our own functions, which in turn use React's. */
const ownJsxRuntime: Plugin = {
  name: "own-jsx-runtime",
  enforce: "pre",
  resolveId: (source, importer) =>
    /^react\/jsx-(dev-)?runtime$/.test(source) && importer?.split("?")[0]?.endsWith(".tsx") ? RUNTIME : undefined,
};

/** Loads the fonts with the page. If the browser asked for them only at the first text, it would draw that twice. */
const earlyFonts: Plugin = {
  name: "early-fonts",
  transformIndexHtml: {
    order: "post",
    handler: (_html, { bundle = {} }) =>
      Object.keys(bundle)
        .filter((file) => /plex-sans.*\.woff2$/.test(file))
        .map((file) => ({
          tag: "link",
          attrs: { rel: "preload", as: "font", type: "font/woff2", crossorigin: true, href: `/${file}` },
        })),
  },
};

/** How a page of the windows is compiled. */
export const pagePlugins = () => [ownJsxRuntime, earlyFonts, react()];
