import path from "node:path/posix";
import { coreFailure, kindOf, textForUser } from "../../../bridge/error-kinds.ts";
import type { FileVersion } from "../../../bridge/records/transfers.ts";
import { sshManager } from "../../ssh/manager.ts";
import type { ReplaceOutcome, SftpAttrs } from "../../ssh/protocol.ts";
import { waitAtMost } from "../../utils/time-limit.ts";
import { unlessMissing } from "../../utils/unless-missing.ts";
import { assertManaged, cleanUpOnServer, REMOVAL_WAIT_MS } from "../remote-cleanup.ts";
import { defineRepair, type Repair } from "../repairs.ts";
import { createRemoteStagingPath } from "../staging.ts";
import { renameIfFree, renameToFreeName } from "./free-name.ts";
import { noteUse } from "./uses.ts";

/*
 * A file may have changed since the user agreed to replace it, up to the rename that does so. So the server gives the
 * old file a second name right before that rename, and tells its size and time right after it. If these are not what the
 * user has seen, the old file stays beside the new one. What a program writes later, through a file that it has kept
 * open, goes there too, or is lost with the old file.
 */

/** Returns null if nothing lies there. */
export const lookAt = async (sessionId: string, path: string): Promise<SftpAttrs | null> =>
  (await unlessMissing(sshManager.sftpLstat(sessionId, path))) ?? null;

interface Names extends Record<string, string> {
  /** The second name of the old file. */
  link: string;
  destination: string;
  /** The size and time that the old file had when the user agreed, or nothing if there was none. */
  seen: string;
}

const versionText = (file: FileVersion | null): string => (file ? `${file.size} ${file.mtime}` : "");

/** After an interruption, it is not known whether the old file was replaced. */
const secondName = defineRepair(
  "settle-replaced-file",
  async (sessionId, names: Names) => {
    assertManaged(names.link);
    const old = await lookAt(sessionId, names.link);
    if (!old) return;
    if (versionText(old) !== names.seen) {
      const present = await lookAt(sessionId, names.destination);
      // On a disk without links, the old file was moved away, and the new one has not got its name.
      if (!present) return renameIfFree(sessionId, names.link, names.destination);
      const later = await lookAt(sessionId, names.link);
      // While somebody appends to it, the values of one file only grow.
      const isOneFile = later && isNoNewer(old, present) && isNoNewer(present, later);
      if (!isOneFile) return showRemarkOf(sessionId, keepVisible(sessionId, names));
    }
    await sshManager.sftpUnlink(sessionId, names.link);
  },
  { isRetried: true },
);

const isNoNewer = (one: FileVersion, other: FileVersion) => one.size <= other.size && one.mtime <= other.mtime;

type RemarkListener = (sessionId: string, remark: string) => void;
let listener: RemarkListener = () => {};

/** Sets who shows the user where a file is kept, when that comes out after the operation that has replaced it. */
export const onRemark = (newListener: RemarkListener): void => {
  listener = newListener;
};

/** For what is kept when nobody waits for the change any more. */
export const showRemark: RemarkListener = (sessionId, remark) => listener(sessionId, remark);

/** Waits for a change, and shows the user the sentence that it may return. */
export async function showRemarkOf(sessionId: string, change: Promise<string | undefined>): Promise<void> {
  const remark = await change;
  if (remark) showRemark(sessionId, remark);
}

/** Returns a sentence for the user. */
async function keepVisible(sessionId: string, { link, destination }: Names): Promise<string> {
  return oldFileKept(await renameToFreeName(sessionId, link, `${destination}.old`));
}

export const oldFileKept = (path: string): string =>
  textForUser(coreFailure("被替换的文件在此期间有变化，原内容保留在: {}", { values: [path] }));

const settling = new Map<string, Set<Promise<unknown>>>();

/**
 * Completes when the second names of the files that were replaced in this session are gone, or when the server has not
 * answered for a while. Never fails.
 */
export async function replacedFilesRemoved(sessionId: string): Promise<void> {
  const ofSession = settling.get(sessionId);
  if (ofSession) await waitAtMost(REMOVAL_WAIT_MS, Promise.all(ofSession));
}

/** Replaces a file, and keeps the old one if that is not what the user has `seen`. `replaced` is what lies there now. */
export class Replacement {
  readonly #sessionId: string;
  readonly #names: Names;
  readonly #repair: Repair;
  readonly #hasChanged: boolean;

  constructor(sessionId: string, destination: string, replaced: FileVersion | null, seen = replaced) {
    this.#sessionId = sessionId;
    this.#hasChanged = replaced !== null && versionText(replaced) !== versionText(seen);
    this.#names = { link: createRemoteStagingPath(destination, "replaced"), destination, seen: versionText(seen) };
    this.#repair = secondName({ sessionId }, this.#names);
  }

  /** Has to be done before `carryOut`, but can be done at the same time as other preparations. */
  async prepare(): Promise<void> {
    await this.#repair.record();
  }

  /** Call this if the file is not replaced after all. */
  drop(): void {
    this.#repair.drop();
  }

  /**
   * Returns a sentence for the user if the old file was kept. Does not wait until its second name is gone. Whoever needs
   * that calls `replacedFilesRemoved`.
   */
  async carryOut(source: string): Promise<string | undefined> {
    const { destination, link, seen } = this.#names;
    const replacing = sshManager.sftpAtomicReplace(this.#sessionId, source, destination, link, this.#hasChanged);
    const settled = replacing.then(
      (outcome) => this.#settle(outcome),
      // After a timeout, the server may still do it. The recorded repair then waits until the program starts again.
      async (error) => {
        if (kindOf(error) !== "timeout") await cleanUpOnServer(this.#repair);
        return undefined;
      },
    );
    this.#note(settled);
    try {
      const { isLinked, old } = await replacing;
      return isLinked && !(old && versionText(old) === seen) ? await settled : undefined;
    } catch (error) {
      await settled;
      throw error;
    }
  }

  async #settle({ isLinked, old }: ReplaceOutcome): Promise<string | undefined> {
    let remark: string | undefined;
    try {
      if (isLinked && old && versionText(old) === this.#names.seen) {
        await sshManager.sftpUnlink(this.#sessionId, this.#names.link);
      } else if (isLinked) {
        remark = await keepVisible(this.#sessionId, this.#names);
      }
      this.#repair.drop();
    } catch {
      await cleanUpOnServer(this.#repair);
    }
    return remark;
  }

  #note(settled: Promise<unknown>): void {
    // If the directory were moved, nobody would find the second name there.
    noteUse(this.#sessionId, path.dirname(this.#names.destination), false, settled);
    const ofSession = settling.get(this.#sessionId) ?? new Set();
    settling.set(this.#sessionId, ofSession.add(settled));
    void settled.then(() => {
      ofSession.delete(settled);
      if (ofSession.size === 0) settling.delete(this.#sessionId);
    });
  }
}
