import { errorMessage } from "../../state/error-message.ts";
import { untilMoveEnds } from "../../state/leaving-sessions.ts";
import { logFailure } from "../../state/page-log.ts";
import { type BatchResult, runBatchAction } from "../../state/run-batch-action.ts";
import { onSessionReleased } from "../../state/session-lifecycle.ts";
import type { PasteConflictAction } from "../../transfers/questions.ts";

/** Work on several entries, one after another. When its tab moves, the other window goes on with it. */
export type Batch = { paths: readonly string[] } & (
  | { kind: "duplicate" | "compress" }
  | { kind: "paste"; directory: string; isMove: boolean; standing?: StandingAnswer }
);

/** The user's answer to all further conflicts of a paste. */
export interface StandingAnswer {
  action: PasteConflictAction;
  isFolder: boolean;
}

interface RunningBatch {
  sessionId: string;
  batch: Batch;
  /** What is neither done nor under way, by its index. */
  left: Map<number, string>;
}

const running = new Set<RunningBatch>();

/** What the next page has to go on with. How the change under way ends, it learns from the core. */
export const unfinishedBatches = (sessionId: string): Batch[] =>
  [...running].flatMap(({ batch, left, ...one }) =>
    one.sessionId === sessionId && left.size > 0 ? { ...batch, paths: [...left.values()] } : [],
  );

/** Makes the request that changes the server, unless the tab has gone to another page by then. */
export type Begin = <Result>(request: () => Promise<Result>) => Promise<Result>;

interface BatchOutcome extends BatchResult<string> {
  /** The tab has gone. If another page has it, that one tells of the failures. */
  hasLeft: boolean;
}

/** Runs the action for one path after another, and logs the reason of each failure. */
export async function runBatch(
  sessionId: string,
  batch: Batch,
  action: (path: string, begin: Begin) => Promise<unknown>,
): Promise<BatchOutcome> {
  const left = new Map(batch.paths.entries());
  const entry = { sessionId, batch, left };
  let hasLeft = false;
  let index = -1;

  function* untilLeft() {
    for (const path of batch.paths) {
      if (hasLeft) return;
      index += 1;
      yield path;
    }
  }

  async function assertHere(): Promise<void> {
    await untilMoveEnds(sessionId);
    if (hasLeft) throw new Error("The tab has left this page");
  }

  async function begin<Result>(request: () => Promise<Result>): Promise<Result> {
    await assertHere();
    const path = batch.paths[index] ?? "";
    left.delete(index);
    try {
      return await request();
    } catch (error) {
      left.set(index, path);
      throw error;
    }
  }

  running.add(entry);
  const unsubscribe = onSessionReleased((released) => {
    hasLeft ||= released === sessionId;
  });
  const { succeeded, failed } = await runBatchAction(untilLeft(), async (path) => {
    await assertHere();
    await action(path, begin);
    left.delete(index);
  });
  unsubscribe();
  running.delete(entry);
  for (const { item, error } of failed) logFailure("sftp", item, errorMessage(error));
  return { succeeded, failed: hasLeft ? [] : failed, hasLeft };
}
