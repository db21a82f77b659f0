/**
 * How to start a program of this computer whose output we read: it speaks English, and may lie where an ordinary
 * account does not look for it.
 */
export const readableEnvironment = (): NodeJS.ProcessEnv =>
  process.platform === "win32"
    ? process.env
    : { ...process.env, LC_ALL: "C", PATH: `${process.env.PATH}:/usr/local/sbin:/usr/sbin:/sbin` };
