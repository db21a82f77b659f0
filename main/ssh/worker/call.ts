export type Answer<Result> = (error: Error | null | undefined, result: Result) => void;

/** Turns one of the library's calls into a promise. */
export function call(start: (done: (error?: Error | null) => void) => void): Promise<undefined>;
export function call<Result>(start: (done: Answer<Result>) => void): Promise<Result>;
export function call(start: (done: (error?: Error | null, result?: unknown) => void) => void): Promise<unknown> {
  return new Promise((resolve, reject) => {
    start((error, result) => (error ? reject(error) : resolve(result)));
  });
}
