import type { PathsResult } from "../../bridge/records/transfers.ts";
import { failureFor } from "./many-paths.ts";

/** What becomes of the changes that run on each session's server. */
const running = new Map<string, Set<Promise<PathsResult>>>();

/** Registers a change that a page has asked for, until it ends. The page may lose the session before that. */
export function noteChange<Result>(
  sessionId: string,
  path: string,
  change: Promise<Result>,
  outcomeOf: (result: Result) => PathsResult = () => ({ succeeded: [path], failed: [] }),
): Promise<Result> {
  const outcome = change.then(outcomeOf, (error) => ({
    succeeded: [],
    failed: [failureFor(path, error)],
  }));
  const changes = running.get(sessionId) ?? new Set();
  running.set(sessionId, changes.add(outcome));
  void outcome.then(() => {
    changes.delete(outcome);
    if (changes.size === 0) running.delete(sessionId);
  });
  return change;
}

/** Completes when all the changes have ended that run now. */
export async function awaitChanges(sessionId: string): Promise<PathsResult> {
  const outcomes = await Promise.all(running.get(sessionId) ?? []);
  return {
    succeeded: outcomes.flatMap(({ succeeded }) => succeeded),
    failed: outcomes.flatMap(({ failed }) => failed),
  };
}
