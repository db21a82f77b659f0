/**
 * Returns the environment with a locale that knows all characters. Without one, many programs refuse our texts, and
 * cannot read file names with other characters than ASCII. The language stays as it is.
 */
export function withUtf8(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG, ...others } = environment;
  if (/utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || "")) return environment;
  const language = LC_ALL || LANG;
  return { ...others, ...(language && { LANG: language }), LC_CTYPE: "C.UTF-8" };
}
