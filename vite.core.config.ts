import path from "node:path";
import { defineConfig, type Plugin } from "vite";

/** What the core runs in a thread or process of its own is built as a file of its own, and found there. */
const ownPrograms: Plugin = {
  name: "own-programs",
  transform(code, importer) {
    return code.replaceAll(/new URL\("(\.[^"]+)\.ts", import\.meta\.url\)/g, (_, program: string) => {
      const fileName = `${path.basename(program)}.js`;
      this.emitFile({ type: "chunk", id: path.resolve(path.dirname(importer), `${program}.ts`), fileName });
      return `new URL("./${fileName}", import.meta.url)`;
    });
  },
};

/** The core as a few files, which load in a third of the time that its hundreds of source files take. */
export default defineConfig({
  plugins: [ownPrograms],
  // Packages that consist of many files, or are loaded with each start.
  ssr: { noExternal: ["zod", "iconv-lite", "safer-buffer"] },
  build: {
    ssr: true,
    outDir: "dist/core",
    emptyOutDir: true,
    minify: false,
    rolldownOptions: {
      input: { main: "main/app/main.ts", installer: "main/update/installer/main.ts" },
      // Without a number, which would say nothing in a stack trace.
      output: { entryFileNames: "[name].js", chunkFileNames: "[name].js" },
    },
  },
});
