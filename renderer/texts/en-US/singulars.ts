/** Words that follow a count in the English texts, and what they become after a count of one. */
const SINGULARS: Record<string, string> = {
  "connected sessions": "connected session",
  connections: "connection",
  entries: "entry",
  files: "file",
  groups: "group",
  items: "item",
  processes: "process",
  records: "record",
  results: "result",
  "selected connections": "selected connection",
  sessions: "session",
  threads: "thread",
  "trusted devices": "trusted device",
  "trusted host keys": "trusted host key",
};

/** The same for words that refer to what was counted earlier in the text. */
const REFERRING_SINGULARS: Record<string, string> = {
  need: "needs",
  passwords: "password",
  their: "its",
  them: "it",
  "those entries": "that entry",
  were: "was",
};

const COUNTED_WORDS = new RegExp(`{{(\\w+)}} (${Object.keys(SINGULARS).join("|")})\\b`, "g");
const REFERRING_WORDS = new RegExp(
  `{{(\\w+)}}|(?<=\\w)\\(s\\)|\\b(?:${Object.keys(REFERRING_SINGULARS).join("|")})\\b`,
  "g",
);

/** Takes a text with its placeholders still in it, so that no value is ever changed. */
export function withSingulars(text: string, values: Record<string, unknown>): string {
  let count: unknown;
  return text
    .replace(COUNTED_WORDS, (phrase, name: string, words: string) =>
      values[name] === 1 ? `{{${name}}} ${SINGULARS[words]}` : phrase,
    )
    .replace(REFERRING_WORDS, (found, name?: string) => {
      if (name) count = values[name];
      else if (count === 1 && REFERRING_SINGULARS[found]) return REFERRING_SINGULARS[found];
      else if (found === "(s)" && typeof count === "number") return count === 1 ? "" : "s";
      return found;
    });
}
