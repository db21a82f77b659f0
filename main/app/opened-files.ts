import fs from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { getStoreDir } from "../utils/data-directory.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { makePrivateDirectory } from "../utils/private-files.ts";

/**
 * The directory for remote files that are opened in another program on this computer. They are removed at the next
 * start.
 */
export class OpenedFiles {
  readonly #directory = path.join(getStoreDir(), "opened");
  readonly #removal = this.#removeOldFiles();

  async prepareDirectory(): Promise<string> {
    await this.#removal;
    makePrivateDirectory(this.#directory);
    return this.#directory;
  }

  async #removeOldFiles(): Promise<void> {
    // Earlier versions stored the files in the second directory and never removed them.
    for (const directory of [this.#directory, path.join(os.homedir(), ".zyravik", "tmp")]) {
      await fs.rm(directory, { recursive: true, force: true }).catch((error) => {
        debugLog("opened-files", messageOf(error)); // on Windows, a program may still have a file open
      });
    }
  }
}
