import { z } from "zod";
import type { Sentence } from "../error-kinds.ts";
import { MAX_REMOTE_PATH_LENGTH } from "../limits.ts";

/** Text lengths count UTF-16 code units, as `String.length` does. The validator's own limit would count characters. */
export const atMost = (max: number, schema: z.ZodString, error = `Too long: the text may have ${max} UTF-16 units`) =>
  schema.refine((value) => value.length <= max, { error });

export const text = (max: number, min = 0) => atMost(max, z.string().min(min));

/** A text whose violations speak to the user: the label followed by what is wrong with it. */
export const labelledText = (label: string, max: number) =>
  atMost(max, z.string({ error: `${label}必须是字符串` }).min(1, { error: `${label}不能为空` }), `${label}过长`);

/** Stored files are indented, so their size grows with the square of a value's depth. */
const MAX_UNKNOWN_FIELD_DEPTH = 16;

const isWithinDepth = (value: unknown, depth: number): boolean =>
  typeof value !== "object" ||
  value === null ||
  (depth > 0 && Object.values(value).every((inner) => isWithinDepth(inner, depth - 1)));

const unknownField = z
  .unknown()
  .refine((value) => isWithinDepth(value, MAX_UNKNOWN_FIELD_DEPTH), { error: "A field is nested too deeply" });

/** A record that keeps fields it does not define, so that a newer page's values survive an older core. */
export const carryingRecord = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.object(shape).catchall(unknownField) as unknown as z.ZodObject<Shape>;

export const identifier = labelledText("标识符", 256);
export const localPath = labelledText("本地路径", 32_768);
export const remotePath = labelledText("远程路径", MAX_REMOTE_PATH_LENGTH);
export const storedSecret = text(65_536);
export const storedKeyText = text(1_048_576);
export const port = z.int().min(1).max(65_535);

export const hasLineBreak = (value: string) => /[\r\n]/.test(value);
export const hasWhiteSpace = (value: string) => /\s/.test(value);

/** Says the first violated rule that has words for the user, or else where the first wrong value is. */
export class ValidationError extends Error {
  override name = "ValidationError";
  readonly issues: { path: PropertyKey[]; message: string }[];
  readonly sentence: Sentence | undefined;

  constructor(error: z.ZodError) {
    const issues = error.issues.map(({ path, message }) => ({ path, message }));
    const forUser = issues.find(({ message }) => /\p{Script=Han}/u.test(message))?.message;
    super(forUser ?? issues.map(({ message }) => message).join("; "), { cause: error });
    this.issues = issues;
    if (!forUser) this.sentence = ["数据无效: {}", issues[0]?.path.join(".") ?? ""];
  }
}

export function parse<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const result = schema.safeParse(value);
  if (!result.success) throw new ValidationError(result.error);
  return result.data;
}
