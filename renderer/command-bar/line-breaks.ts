/** Stands for a line break where only one line fits. */
const SIGN = "↵";

export const showLineBreaks = (text: string): string => text.replace(/\r\n?|\n/g, SIGN);
export const readLineBreaks = (text: string): string => text.replaceAll(SIGN, "\n");
