/**
 * Checks the texts of the interface: both languages hold the same keys with the same placeholders, and every key that
 * the page names has a text. The type check finds most of this; this also finds keys kept in untyped places.
 */
import { readFileSync } from "node:fs";
import { glob } from "node:fs/promises";
import { CORE_FAILURES } from "../renderer/texts/en-US/core-failures.ts";
import { enUS } from "../renderer/texts/en-US/index.ts";
import { zhCN } from "../renderer/texts/zh-CN/index.ts";
import { checkCoreSentences } from "./core-sentences.ts";

type Group = { readonly [key: string]: string | Group };

/** The texts of a table by their full keys, such as `windowPreset.s.label`. */
function flatten(group: Group, prefix = ""): Map<string, string> {
  return new Map(
    Object.entries(group).flatMap(([key, value]) =>
      typeof value === "string" ? [[prefix + key, value] as const] : [...flatten(value, `${prefix}${key}.`)],
    ),
  );
}

const placeholders = (text = "") => [...text.matchAll(/{{(\w+)}}/g)].map((match) => match[1]).sort();

export function compareLanguages(chinese: Group, english: Group): string[] {
  const [zh, en] = [flatten(chinese), flatten(english)];
  return [...new Set([...zh.keys(), ...en.keys()])].flatMap((key) => {
    if (!zh.get(key)) return `${key} has no Chinese text`;
    if (!en.get(key)) return `${key} has no English text`;
    const [inChinese, inEnglish] = [placeholders(zh.get(key)), placeholders(en.get(key))].map(String);
    return inChinese === inEnglish ? [] : `${key} takes {${inChinese}} in Chinese and {${inEnglish}} in English`;
  });
}

/** Finds `"namespace.key"` and `` `namespace.prefix${…}` `` in a source file; of the latter, one key has to fit. */
export function findUnknownKeys(source: string, texts: Group = zhCN): string[] {
  const keys = [...flatten(texts).keys()];
  const literal = new RegExp(`(["'\`])((?:${Object.keys(texts).join("|")})\\.(?:[\\w.-]|\\$\\{[^}]*\\})+)\\1`, "g");
  return [...source.matchAll(literal)]
    .map((match) => match[2] as string)
    .filter((name) => !/\.(json|css|tsx?|svg|png|log)$/.test(name))
    .filter((name) => {
      const pattern = name
        .split(/\$\{[^}]*\}/)
        .map(RegExp.escape)
        .join(".+");
      return !keys.some((key) => new RegExp(`^${pattern}$`).test(key));
    });
}

if (import.meta.main) {
  const problems = [...compareLanguages(zhCN, enUS), ...(await checkCoreSentences(CORE_FAILURES))];
  for await (const path of glob("renderer/**/*.{ts,tsx}", { exclude: ["renderer/texts/**", "**/*.test.*"] })) {
    problems.push(...findUnknownKeys(readFileSync(path, "utf8")).map((key) => `${path}: there is no text ${key}`));
  }
  for (const problem of problems) console.error(problem);
  if (problems.length > 0) process.exitCode = 1;
}
