import path from "node:path/posix";
import { LONG_COMMAND_TIMEOUT_MS } from "../../ssh/commands.ts";
import { sshManager } from "../../ssh/manager.ts";
import type { CommandResult } from "../../ssh/protocol.ts";
import { changeConcurrently } from "../../utils/concurrently.ts";
import { unlessMissing } from "../../utils/unless-missing.ts";
import { defineRepair, type Repair } from "../repairs.ts";
import { stagingName } from "../staging.ts";
import { OTHER_FILES_EXIT_CODE } from "./shell-functions.ts";
import { noteUse } from "./uses.ts";

const MAX_REQUESTS = 32;

const leftMarks = defineRepair("remove-marks", (sessionId, marks: Record<string, string>) =>
  changeConcurrently(Object.values(marks), MAX_REQUESTS, (mark) =>
    unlessMissing(sshManager.sftpUnlink(sessionId, mark)),
  ),
);

/**
 * An empty file that is created over SFTP in each of the directories in which something will be deleted. A script that
 * finds it there sees the same files as SFTP, and so the user; on some NAS boxes, a shell sees others. What has changed
 * later than the mark came after the user's decision.
 */
export class Mark {
  readonly name = stagingName("mark");
  /** Fails if the mark cannot be created in one of the directories. */
  readonly isSet: Promise<void>;
  readonly #leftover: Repair;
  readonly #isGone = Promise.withResolvers<void>();

  constructor(sessionId: string, directories: readonly string[]) {
    const marks = directories.map((directory) => path.join(directory, this.name));
    this.#leftover = leftMarks({ sessionId }, Object.fromEntries(marks.entries()));
    this.isSet = this.#leftover
      .record()
      .then(() => changeConcurrently(marks, MAX_REQUESTS, (mark) => sshManager.sftpWriteFile(sessionId, mark, "")));
    this.isSet.catch(() => {}); // Whoever waits for it gets the reason.
    // With its directory, the mark would go to where nobody finds it.
    for (const directory of directories) noteUse(sessionId, directory, false, this.#isGone.promise);
  }

  /** Call this when a script has removed the mark. */
  forget(): void {
    this.#leftover.drop();
    this.#isGone.resolve();
  }

  /** Never fails. */
  async remove(): Promise<void> {
    await this.isSet.catch(() => {});
    await this.#leftover.carryOut();
    this.#isGone.resolve();
  }
}

/** Runs a script that waits for a mark, which is sent at the same time. Fails if the mark cannot be set. */
export async function runMarked(
  sessionId: string,
  command: string,
  { isSet }: Pick<Mark, "isSet">,
  signal: AbortSignal,
): Promise<CommandResult> {
  const stop = new AbortController();
  isSet.catch((error) => stop.abort(error));
  const either = AbortSignal.any([signal, stop.signal]);
  const run = () => sshManager.execWithStatus(sessionId, command, LONG_COMMAND_TIMEOUT_MS, either);
  const [result] = await Promise.all([run(), isSet]);
  // A busy line may have kept the mark back for longer than the script waits.
  return result.code === OTHER_FILES_EXIT_CODE ? run() : result;
}
