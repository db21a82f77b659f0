import path from "node:path";
import { type FileVersion, fileVersionSchema } from "../../bridge/records/transfers.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { JsonFile } from "../utils/json-file.ts";
import { lookAt, removeUnchanged } from "../utils/local-changes.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { makePrivateDirectory } from "../utils/private-files.ts";
import { readJsonObject } from "../utils/read-json.ts";

/**
 * The directory for remote files that are opened in another program on this computer. The next start removes those that
 * nobody has changed. All others are the user's, and stay.
 */
export class OpenedFiles {
  readonly #directory = path.join(getStoreDir(), "opened");
  readonly #file = new JsonFile(path.join(this.#directory, ".copies.json"));
  /** What each copy was when it was opened, by its name. */
  readonly #copies = new Map<string, FileVersion>();
  readonly #removal = this.#removeUnchanged();

  async prepareDirectory(): Promise<string> {
    await this.#removal;
    makePrivateDirectory(this.#directory);
    return this.#directory;
  }

  /** Call this before another program can change the file. */
  async noteCopy(file: string): Promise<void> {
    if (path.dirname(file) !== this.#directory) return;
    await this.#removal;
    const version = await lookAt(file);
    if (version) this.#copies.set(path.basename(file), version);
    await this.#save();
  }

  async #removeUnchanged(): Promise<void> {
    const copies = Object.entries(readJsonObject(this.#file.path) ?? {});
    for (const [name, value] of copies) {
      const version = fileVersionSchema.safeParse(value).data;
      if (!version || name !== path.basename(name)) continue;
      await removeUnchanged(path.join(this.#directory, name), version).catch((error) => {
        debugLog("opened-files", messageOf(error)); // on Windows, a program may still have the file open
        this.#copies.set(name, version);
      });
    }
    if (copies.length > 0) await this.#save();
  }

  /** Without its record, a copy stays. */
  #save(): Promise<void> {
    return this.#file
      .write(Object.fromEntries(this.#copies))
      .catch((error) => debugLog("opened-files", messageOf(error)));
  }
}
