/** What went wrong, in words. A host with several addresses fails with one error for each and no text of its own. */
export function errorText(error: unknown): string {
  if (error instanceof AggregateError && error.errors.length > 0) return errorText(error.errors.at(-1));
  return error instanceof Error ? error.message || error.name : String(error);
}
