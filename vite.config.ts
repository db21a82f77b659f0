import path from "node:path";
import { defineConfig } from "vite";
import { MINIMUM_BROWSER_VERSION } from "./desktop/browser/minimum-version.ts";
import { pagePlugins } from "./scripts/page-plugins.ts";

interface ModuleGraph {
  getModuleInfo(id: string): { importedIds: readonly string[] } | null;
}

/** All that the entry imports, itself or through others. What is only loaded later is not among it. */
function modulesAtStart(graph: ModuleGraph): Set<string> {
  const modules = new Set([path.join(import.meta.dirname, "renderer", "main.tsx")]);
  for (const module of modules) for (const id of graph.getModuleInfo(module)?.importedIds ?? []) modules.add(id);
  return modules;
}

/** The browser compiles files side by side, so what the first frame needs comes in three of the same size. */
const PARTS = {
  react: /node_modules.(react|react-dom|scheduler)\b/,
  base: /node_modules|vite|bridge|renderer.(texts|state|kit)\b/,
  start: /./,
};

let atStart: Set<string> | undefined;

function groupOf(id: string, graph: ModuleGraph): string | null {
  atStart ??= modulesAtStart(graph);
  if (!atStart.has(id)) return null;
  const path = id.slice(import.meta.dirname.length);
  return Object.entries(PARTS).find(([, files]) => files.test(path))?.[0] ?? null;
}

/** The page of a window. The core serves it from dist/renderer as the root of the window's own origin. */
export default defineConfig({
  root: "renderer",
  plugins: pagePlugins(),
  server: { fs: { allow: [".."] } },
  // Workers load their parts on demand, as the page does.
  worker: { format: "es" },
  build: {
    outDir: "../dist/renderer",
    emptyOutDir: true,
    target: `chrome${MINIMUM_BROWSER_VERSION}`,
    // The page's security policy allows no data addresses for scripts and fonts.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    // Each file is a request to the core, so what the first frame needs comes in few, even where dialogs share it.
    rolldownOptions: {
      output: { codeSplitting: { groups: [{ name: groupOf, debugName: "start" }] } },
    },
  },
});
