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

const COUNTED_WORDS = new RegExp(`{{(\\w+)}} (${Object.keys(SINGULARS).join("|")})\\b`, "g");

/** Takes a text with its placeholders still in it, so that no value is ever changed. */
export const withSingulars = (text: string, values: Record<string, unknown>): string =>
  text.replace(COUNTED_WORDS, (phrase, name: string, words: string) =>
    values[name] === 1 ? `{{${name}}} ${SINGULARS[words]}` : phrase,
  );
