import type { zhCN } from "./zh-CN/index.ts";

type Entries<Group, Prefix extends string = ""> = {
  [Key in keyof Group & string]: Group[Key] extends string
    ? { key: `${Prefix}${Key}`; text: Group[Key] }
    : Entries<Group[Key], `${Prefix}${Key}.`>;
}[keyof Group & string];

type Texts = { [Entry in Entries<typeof zhCN> as Entry["key"]]: Entry["text"] };

/** The address of a text: its namespace and key, as in `app.newTab`. */
export type TextKey = keyof Texts;

type Placeholder<Text> = Text extends `${string}{{${infer Name}}}${infer Rest}` ? Name | Placeholder<Rest> : never;

type Filled<Text> = { readonly [Name in Placeholder<Text>]: string | number };

/**
 * What a lookup takes after the key: nothing, or a value for each placeholder of the text. When the key may be any
 * (or is misspelt, so that the message names it), the values are not checked.
 */
export type Values<Key extends TextKey> = TextKey extends Key
  ? [values?: Record<string, string | number>]
  : [Placeholder<Texts[Key]>] extends [never]
    ? []
    : [values: Filled<Texts[Key]>];

/** Keys of texts without placeholders, for tables that hold the key of a label. */
export type PlainTextKey = {
  [Key in TextKey]: [Placeholder<Texts[Key]>] extends [never] ? Key : never;
}[TextKey];

/** The shape that the texts of another language must have: the same keys, other words. */
export type Translation<Texts> = {
  readonly [Key in keyof Texts]: Texts[Key] extends string ? string : Translation<Texts[Key]>;
};
