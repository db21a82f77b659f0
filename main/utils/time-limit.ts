/**
 * Waits for the work, but at most `timeoutMs`. After that it returns undefined, and the work continues in the
 * background.
 */
export async function waitAtMost<Result>(timeoutMs: number, work: Promise<Result>): Promise<Result | undefined> {
  const { promise: timedOut, resolve } = Promise.withResolvers<undefined>();
  const timer = setTimeout(resolve, timeoutMs);
  try {
    return await Promise.race([work, timedOut]);
  } finally {
    clearTimeout(timer);
  }
}
