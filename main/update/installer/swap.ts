import { constants, existsSync } from "node:fs";
import { cp, open, readdir, readFile, rename, rm } from "node:fs/promises";
import path from "node:path";
import { moveOver, replaceFile } from "../../utils/replace-file.ts";
import { APPLICATION, PREVIOUS_APPLICATION, STARTER } from "../program-layout.ts";
import type { UpdateHelperConfig } from "../state-files.ts";

const PARALLEL_FLUSHES = 32;

const copy = (from: string, to: string) => cp(from, to, { recursive: true, mode: constants.COPYFILE_FICLONE });
const remove = (item: string) => rm(item, { recursive: true, force: true });

/** Exchanges the application and its starter. Each step that changes what would start is one rename. */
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

  /** Only the last backup is kept. */
  async backUp(): Promise<void> {
    await remove(this.#config.backupRoot);
    try {
      for (const name of [APPLICATION, STARTER]) {
        await copy(path.join(this.#config.installDir, name), path.join(this.#backupDir, name));
      }
    } catch (error) {
      await remove(this.#backupDir); // half a backup restores nothing, and may be what has filled the disk
      throw error;
    }
  }

  async replace(): Promise<void> {
    const { extractDir } = this.#config;
    await this.removeLeftovers();
    const extracted = path.join(extractDir, APPLICATION);
    // The data directory may lie on another disk.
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

  /** Only while the application is in its place. */
  async removeLeftovers(): Promise<void> {
    await remove(this.#previous);
    await remove(this.#staged);
  }

  async #takeStarterFrom(folder: string): Promise<void> {
    const starter = path.join(this.#config.installDir, STARTER);
    const content = await readFile(path.join(folder, STARTER));
    // An unchanged one needs no room, which a rollback on a full disk does not have.
    if (!content.equals(await readFile(starter))) await replaceFile(starter, content, 0o755);
  }
}

/** After a power cut a rename can have reached the disk before the files that it names. */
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
