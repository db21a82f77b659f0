import path from "node:path/posix";
import { coreFailure, kindOf, textForUser } from "../../../bridge/error-kinds.ts";
import type { FileVersion } from "../../../bridge/records/transfers.ts";
import { sshManager } from "../../ssh/manager.ts";
import type { ReplaceOutcome, SftpAttrs } from "../../ssh/protocol.ts";
import { debugLog } from "../../utils/logs.ts";
import { waitAtMost } from "../../utils/time-limit.ts";
import { isSftpPathNotFoundError } from "../path-info.ts";
import { assertManaged, cleanUpOnServer, REMOVAL_WAIT_MS } from "../remote-cleanup.ts";
import { defineRepair, type Repair } from "../repairs.ts";
import { createRemoteStagingPath } from "../staging.ts";
import { renameToFreeName } from "./free-name.ts";
import { noteUse } from "./uses.ts";

/*
 * Others may write to a file between the last look at it and the rename that replaces it. So the server gives the old
 * file a second name right before that rename, and tells its size and time right after it. If these are not what was
 * seen last, the old file stays under a name that the user can see. What a program writes later, through a file that it
 * has kept open, is lost with the old file.
 */

/** Returns null if nothing lies there. */
export const lookAt = (sessionId: string, path: string): Promise<SftpAttrs | null> =>
  sshManager.sftpLstat(sessionId, path).catch((error) => {
    if (isSftpPathNotFoundError(error)) return null;
    throw error;
  });

interface Names extends Record<string, string> {
  /** The second name of the old file. */
  link: string;
  destination: string;
  /** The size and time of the old file that were seen last, or nothing if there was none. */
  seen: string;
}

const versionOf = (file: FileVersion | null): string => (file ? `${file.size} ${file.mtime}` : "");

/** After an interruption, it is not known whether the old file was replaced. */
const secondName = defineRepair(
  "settle-replaced-file",
  async (sessionId, names: Names) => {
    assertManaged(names.link);
    const old = await lookAt(sessionId, names.link);
    if (!old) return;
    if (versionOf(old) !== names.seen) {
      const present = await lookAt(sessionId, names.destination);
      const later = await lookAt(sessionId, names.link);
      // While somebody appends to it, the values of one file only grow.
      const isOneFile = present && later && isNoNewer(old, present) && isNoNewer(present, later);
      if (!isOneFile) return keepVisible(sessionId, names);
    }
    await sshManager.sftpUnlink(sessionId, names.link);
  },
  { isRetried: true },
);

const isNoNewer = (one: FileVersion, other: FileVersion) => one.size <= other.size && one.mtime <= other.mtime;

type KeptListener = (sessionId: string, remark: string) => void;
let listener: KeptListener = () => {};

/** Sets who shows the user where a file is kept that has changed while it was replaced. */
export const onReplacedFileKept = (newListener: KeptListener): void => {
  listener = newListener;
};

/** For what is kept when nobody waits for the change any more. */
export const tellUser: KeptListener = (sessionId, remark) => listener(sessionId, remark);

async function keepVisible(sessionId: string, { link, destination }: Names): Promise<void> {
  const kept = await renameToFreeName(sessionId, link, `${destination}.old`);
  debugLog("sftp", `${destination} has changed while it was replaced; the old one is kept as ${kept}`);
  tellUser(sessionId, textForUser(coreFailure("文件在被替换时有变化，原内容保留在: {}", { values: [kept] })));
}

const settling = new Map<string, Set<Promise<unknown>>>();

/**
 * Completes when the second names of the files that were replaced in this session are gone, or when the server has not
 * answered for a while. Never fails.
 */
export async function replacedFilesRemoved(sessionId: string): Promise<void> {
  const ofSession = settling.get(sessionId);
  if (ofSession) await waitAtMost(REMOVAL_WAIT_MS, Promise.all(ofSession));
}

/** Replaces a file of which `seen` is known, and keeps the old one if that has changed by then. */
export class Replacement {
  readonly #sessionId: string;
  readonly #names: Names;
  readonly #repair: Repair;

  constructor(sessionId: string, destination: string, seen: FileVersion | null) {
    this.#sessionId = sessionId;
    this.#names = { link: createRemoteStagingPath(destination, "replaced"), destination, seen: versionOf(seen) };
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

  /** Does not wait until the second name is gone. Whoever needs that calls `replacedFilesRemoved`. */
  async carryOut(source: string): Promise<void> {
    const { destination, link, seen } = this.#names;
    const replacing = sshManager.sftpAtomicReplace(this.#sessionId, source, destination, link);
    const settled = replacing.then(
      (outcome) => this.#settle(outcome),
      // After a timeout, the server may still do it. The recorded repair then waits until the program starts again.
      (error) => kindOf(error) === "timeout" || cleanUpOnServer(this.#repair),
    );
    this.#note(settled);
    try {
      const { old } = await replacing;
      if (old && versionOf(old) !== seen) await settled;
    } catch (error) {
      await settled;
      throw error;
    }
  }

  async #settle({ isLinked, old }: ReplaceOutcome): Promise<void> {
    try {
      if (isLinked && old && versionOf(old) === this.#names.seen) {
        await sshManager.sftpUnlink(this.#sessionId, this.#names.link);
      } else if (isLinked) {
        await keepVisible(this.#sessionId, this.#names);
      }
      this.#repair.drop();
    } catch {
      await cleanUpOnServer(this.#repair);
    }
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
