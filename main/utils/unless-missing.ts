import { kindOf } from "../../bridge/error-kinds.ts";

/** Returns undefined if what was looked up does not exist. */
export const unlessMissing = <Result>(lookup: Promise<Result>): Promise<Result | undefined> =>
  lookup.catch((error) => (kindOf(error) === "not-found" ? undefined : Promise.reject(error)));
