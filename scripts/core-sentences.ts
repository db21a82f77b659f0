import { readFileSync } from "node:fs";
import { glob } from "node:fs/promises";
import { parseSync, Visitor } from "vite";

/** The functions that make a failure or a rule for the user, with the place of its sentence among their arguments. */
const SENTENCE_ARGUMENT = new Map([
  ["coreFailure", 0],
  ["sessionUnavailableError", 1],
  ["labelledText", 0],
]);
/** What else makes an error. The user would read its Chinese text in the English interface too. */
const PLAIN_ERROR = /^(errorOfKind|\w*Error)$/;
const CHINESE = /\p{Script=Han}/u;

type Expression = Parameters<
  NonNullable<ConstructorParameters<typeof Visitor>[0]["CallExpression"]>
>[0]["arguments"][0];

/** The texts that an expression can give, with "{}" for each value; null when it is not written out. */
function textsOf(expression: Expression | undefined): string[] | null {
  if (expression?.type === "Literal" && typeof expression.value === "string") return [expression.value];
  if (expression?.type === "TemplateLiteral") return [expression.quasis.map(({ value }) => value.cooked).join("{}")];
  if (expression?.type !== "ConditionalExpression") return null;
  const [first, second] = [textsOf(expression.consequent), textsOf(expression.alternate)];
  return first && second && [...first, ...second];
}

const countValues = (text: string) => text.split("{}").length - 1;

/** Compares what the core says in a source file with the table of its English; adds all texts of the file to `seen`. */
export function checkSentences(source: string, english: Record<string, string>, seen: Set<string>): string[] {
  const problems: string[] = [];

  function checkSentence(text: string) {
    const translation = english[text];
    if (translation === undefined) problems.push(`"${text}" has no English`);
    else if (countValues(text) !== countValues(translation)) problems.push(`"${text}" has other values in English`);
  }

  function checkFailure(callee: Expression, args: Expression[]) {
    const name = callee.type === "Identifier" ? callee.name : "";
    const position = SENTENCE_ARGUMENT.get(name);
    if (position !== undefined && position < args.length) {
      const texts = textsOf(args[position]);
      if (texts) texts.forEach(checkSentence);
      else problems.push(`${name} needs its sentence written out`);
    } else if (position === undefined && PLAIN_ERROR.test(name)) {
      for (const text of args.flatMap((argument) => textsOf(argument) ?? [])) {
        if (CHINESE.test(text)) problems.push(`"${text}" must be thrown by coreFailure`);
      }
    }
  }

  const { program, errors } = parseSync("source.ts", source);
  if (errors[0]) return [errors[0].message];
  new Visitor({
    // The reason in a result, or of a broken rule.
    Property({ key, value }) {
      if (key.type !== "Identifier" || key.name !== "error") return;
      for (const text of textsOf(value as Expression) ?? []) if (CHINESE.test(text)) checkSentence(text);
    },
    CallExpression: (call) => checkFailure(call.callee, call.arguments),
    NewExpression: (call) => checkFailure(call.callee, call.arguments),
    Literal: (literal) => void seen.add(String(literal.value)),
    TemplateLiteral: (literal) => void textsOf(literal)?.forEach((text) => void seen.add(text)),
  }).visit(program);
  return problems;
}

export async function checkCoreSentences(english: Record<string, string>): Promise<string[]> {
  const seen = new Set<string>();
  const problems: string[] = [];
  for await (const path of glob("{main,bridge,desktop}/**/*.ts", { exclude: ["**/*.test.ts"] })) {
    problems.push(...checkSentences(readFileSync(path, "utf8"), english, seen).map((problem) => `${path}: ${problem}`));
  }
  const stale = Object.keys(english).filter((text) => !seen.has(text));
  return [...problems, ...stale.map((text) => `renderer/texts: the core does not say "${text}"`)];
}
