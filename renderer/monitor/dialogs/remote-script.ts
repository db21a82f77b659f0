/** The output of a script that the server runs with sh. A lost session answers with the empty text. */
export const runRemoteScript = (sessionId: string, script: string): Promise<string> =>
  window.zyravik.ssh.exec(sessionId, script);

/** No dialog shows as many facts of one kind. */
const MAX_LINES = 1000;

export const linesOf = (output: string): string[] => output.split("\n", MAX_LINES).filter((line) => line.trim() !== "");

export const fieldsOf = (line: string): string[] => line.trim().split(/\s+/);

/** The whole number that a text begins with, or 0. */
export const integerOf = (text = ""): number => Number.parseInt(text, 10) || 0;

/** The decimal number that a text begins with, or 0. */
export const decimalOf = (text = ""): number => Number.parseFloat(text) || 0;
