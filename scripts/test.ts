// Runs every test.
import { globSync, statSync } from "node:fs";
import { availableParallelism } from "node:os";
import path from "node:path";
import { run } from "node:test";
import { spec } from "node:test/reporters";

const root = path.dirname(import.meta.dirname);
const TEST_FILES = "{bridge,desktop,main,renderer,scripts,tests}/**/*.test.{ts,tsx}";

// Each file has a process of its own, which loads hundreds of modules. They are compiled once.
process.env.NODE_COMPILE_CACHE ??= path.join(root, ".cache", "tests");

// What takes longest comes first, because at the end it would keep a single processor busy: the tests of the whole
// application, then the largest files.
const isWhole = (file: string) => Number(file.startsWith("tests/"));
const sizeOf = (file: string) => statSync(path.join(root, file)).size;
const files = globSync(TEST_FILES, { cwd: root }).sort(
  (one, other) => isWhole(other) - isWhole(one) || sizeOf(other) - sizeOf(one),
);

run({
  cwd: root,
  files,
  // Many start a browser, which keeps more than one processor busy.
  concurrency: availableParallelism(),
  timeout: 420_000,
  forceExit: true,
})
  .on("test:summary", ({ file, success }) => {
    if (file === undefined && !success) process.exitCode = 1;
  })
  .compose(spec)
  .pipe(process.stdout);
