import { constants, existsSync } from "node:fs";
import { cp, open, readdir, readFile, rename, rm } from "node:fs/promises";
import path from "node:path";
import { moveOver, replaceFile } from "../../utils/replace-file.ts";
import { APPLICATION, PREVIOUS_APPLICATION, STARTER } from "../program-layout.ts";
import type { UpdateHelperConfig } from "../state-files.ts";

const PARALLEL_FLUSHES = 32;

const copy = (from: string, to: string) => cp(from, to, { recursive: true, mode: constants.COPYFILE_FICLONE });
const remove = (item: string) => rm(item, { recursive: true, force: true });

/**
 * Replaces the application and its start script. Every step that changes which version would start is a single rename.
 */
export class ProgramSwap {
  readonly #config: UpdateHelperConfig;
  readonly #application: string;
  readonly #previous: string;
  readonly #staged: string;
  readonly #backupDir: string;
  #hasBegun = false;

  constructor(config: UpdateHelperConfig) {
    this.#config = config;
    this.#application = path.join(config.installDir, APPLICATION);
    this.#previous = path.join(config.installDir, PREVIOUS_APPLICATION);
    this.#staged = path.join(config.installDir, `${APPLICATION}.new`);
    this.#backupDir = path.join(config.backupRoot, config.currentVersion);
  }

  /** Backs up the installed version. Only the latest backup is kept. */
  async backUp(): Promise<void> {
    await remove(this.#config.backupRoot);
    try {
      for (const name of [APPLICATION, STARTER]) {
        await copy(path.join(this.#config.installDir, name), path.join(this.#backupDir, name));
      }
    } catch (error) {
      await remove(this.#backupDir); // an incomplete backup is useless, and may have filled the disk
      throw error;
    }
  }

  async replace(): Promise<void> {
    const { extractDir } = this.#config;
    await this.removeLeftovers();
    const extracted = path.join(extractDir, APPLICATION);
    // A rename fails if the data directory is on another disk.
    await rename(extracted, this.#staged).catch(() => copy(extracted, this.#staged));
    await flushFiles(this.#staged);

    await moveOver(this.#application, this.#previous);
    this.#hasBegun = true;
    await moveOver(this.#staged, this.#application);
    await this.#takeStarterFrom(extractDir);
  }

  async rollBack(): Promise<void> {
    if (!this.#hasBegun) return;
    await remove(this.#staged);
    if (!existsSync(this.#previous)) {
      await copy(path.join(this.#backupDir, APPLICATION), this.#staged);
      await moveOver(this.#staged, this.#previous);
    }
    if (existsSync(this.#application)) await moveOver(this.#application, this.#staged);
    await moveOver(this.#previous, this.#application);
    await this.#takeStarterFrom(this.#backupDir);
  }

  /** Call this only while the application is in its place, because the previous version is deleted. */
  async removeLeftovers(): Promise<void> {
    await remove(this.#previous);
    await remove(this.#staged);
  }

  async #takeStarterFrom(folder: string): Promise<void> {
    const starter = path.join(this.#config.installDir, STARTER);
    const content = await readFile(path.join(folder, STARTER));
    // An unchanged start script is not written again, because a rollback may have to work on a full disk.
    if (!content.equals(await readFile(starter))) await replaceFile(starter, content, 0o755);
  }
}

/**
 * Writes the files to disk before they are renamed. Otherwise a power failure could leave the new name with incomplete
 * files.
 */
async function flushFiles(folder: string): Promise<void> {
  const files = (await readdir(folder, { recursive: true, withFileTypes: true })).filter((entry) => entry.isFile());
  const flushRemaining = async () => {
    for (let file = files.pop(); file; file = files.pop()) {
      await using handle = await open(path.join(file.parentPath, file.name), "r+");
      await handle.sync();
    }
  };
  await Promise.all(Array.from({ length: PARALLEL_FLUSHES }, flushRemaining));
}
