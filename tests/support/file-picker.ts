import { writeFileSync } from "node:fs";
import path from "node:path";
import type { TestContext } from "node:test";
import { createHome } from "./browser.ts";

/** Stands in for the system's file dialogs of an application that is started with its `environment`. */
export function fakeFilePicker(t: Pick<TestContext, "after">) {
  const folder = createHome(t);
  const choice = path.join(folder, "choice");
  writeFileSync(path.join(folder, "zenity"), `#!/bin/sh\ncat '${choice}'\n`, { mode: 0o755 });
  return {
    environment: { PATH: `${folder}${path.delimiter}${process.env.PATH}` },
    /** From now on every dialog answers with a file of this name in a folder of the test. Returns its path. */
    choose(name: string): string {
      writeFileSync(choice, `${path.join(folder, name)}\n`);
      return path.join(folder, name);
    },
  };
}
