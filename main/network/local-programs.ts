import { coreFailure } from "../../bridge/error-kinds.ts";
import { isValidHostInput, normalizeHostInput } from "../../bridge/hosts.ts";

/** The host that the user has typed. Fails for any other text, so that he is not told of a timeout instead. */
export function requireHost(text: string): string {
  if (!isValidHostInput(text)) throw coreFailure("主机格式无效");
  return normalizeHostInput(text);
}

/**
 * The environment for local programs whose output we parse: they must print English, and may lie in directories that
 * are not in an ordinary user's PATH.
 */
export const readableEnvironment = (): NodeJS.ProcessEnv =>
  process.platform === "win32"
    ? process.env
    : { ...process.env, LC_ALL: "C", PATH: `${process.env.PATH}:/usr/local/sbin:/usr/sbin:/sbin` };
