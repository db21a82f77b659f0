/** Waits for the work, but no longer than so long: then it goes on unwatched, and this gives nothing. */
export async function waitAtMost<Result>(timeoutMs: number, work: Promise<Result>): Promise<Result | undefined> {
  const { promise: timedOut, resolve } = Promise.withResolvers<undefined>();
  const timer = setTimeout(resolve, timeoutMs);
  try {
    return await Promise.race([work, timedOut]);
  } finally {
    clearTimeout(timer);
  }
}
