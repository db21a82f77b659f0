/*
 * Replaces system programs with executable Node scripts and lets a test read how they were called.
 * `standIn` makes their folder the whole PATH and overrides `process.platform` until the test
 * ends; each script leaves a JSON record there, which the returned function reads.
 */
import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { TestContext } from "node:test";
import { createHome } from "./browser.ts";

/**
 * Read at load, before an override, so that the cleanup can restore them.
 */
const { platform: realPlatform } = process;
const { PATH: realPath } = process.env;

interface StandInCall {
  args: string[];
  environment: Record<string, string | undefined>;
}

/**
 * Puts stand-ins in the place of the system's programs. Each records how it was called, prints its text and ends with
 * its code.
 */
export function standIn(
  t: TestContext,
  platform: NodeJS.Platform,
  programs: Record<string, { output?: string; errors?: string; code?: number }>,
): (program: string) => StandInCall {
  const folder = createHome(t);
  for (const [name, { output = "", errors = "", code = 0 }] of Object.entries(programs)) {
    // The record is written under another name and then renamed, so a reader never meets half of
    // it. A later call replaces it.
    const script = `#!${process.execPath}
      const { writeFileSync, renameSync } = require("node:fs");
      const record = ${JSON.stringify(path.join(folder, `${name}.json`))};
      writeFileSync(record + ".new", JSON.stringify({ args: process.argv.slice(2), environment: process.env }));
      renameSync(record + ".new", record);
      process.stdout.write(${JSON.stringify(output)});
      process.stderr.write(${JSON.stringify(errors)});
      process.exitCode = ${code};`;
    writeFileSync(path.join(folder, name), script);
    chmodSync(path.join(folder, name), 0o755);
  }
  t.after(() => {
    process.env.PATH = realPath;
    Object.defineProperty(process, "platform", { value: realPlatform });
  });
  process.env.PATH = folder;
  Object.defineProperty(process, "platform", { value: platform });
  // Throws while the program has not yet been called.
  return (program) => JSON.parse(readFileSync(path.join(folder, `${program}.json`), "utf8"));
}
