/** The words of a failure, for a message that names it; empty when it has none. */
export const errorMessage = (error: unknown): string =>
  error instanceof Error ? error.message : typeof error === "string" ? error : "";
