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

/** How a page of the windows is compiled. */
export const pagePlugins = () => [ownJsxRuntime, react()];
