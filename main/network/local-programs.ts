/**
 * The environment for local programs whose output we parse: they must print English, and may lie in directories that
 * are not in an ordinary user's PATH.
 */
export const readableEnvironment = (): NodeJS.ProcessEnv =>
  process.platform === "win32"
    ? process.env
    : { ...process.env, LC_ALL: "C", PATH: `${process.env.PATH}:/usr/local/sbin:/usr/sbin:/sbin` };
