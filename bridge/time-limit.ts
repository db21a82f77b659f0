/**
 * Sets a shell variable to the words that, before a command, limit its time, or to nothing where the server has no tool
 * for it. BusyBox before 1.30 takes the seconds as an option.
 */
export const setTimeLimit = (variable: string, seconds: number): string =>
  `for ${variable} in "timeout ${seconds}" "timeout -t ${seconds}" ""; do $${variable} sh -c : >/dev/null 2>&1 && break; done`;
