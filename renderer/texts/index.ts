import { createInstance, type PostProcessorModule } from "i18next";
import { useSyncExternalStore } from "react";
import { withSingulars } from "./en-US/singulars.ts";
import type { TextKey, Values } from "./keys.ts";
import { zhCN } from "./zh-CN/index.ts";

export type { PlainTextKey, TextKey } from "./keys.ts";

/** The languages of the interface. A window starts in Chinese; English is loaded when it is first chosen. */
export type Language = "zh-CN" | "en-US";

const START_LANGUAGE: Language = "zh-CN";

const runtime = createInstance();
runtime.use({
  type: "postProcessor",
  name: "singulars",
  process(filled, [key], values) {
    const mayCount = filled.includes("(s)") || Object.values(values).includes(1);
    if (currentLanguage() !== "en-US" || !mayCount) return filled;
    const text = runtime.getResource("en-US", "translation", key ?? "") ?? filled;
    return runtime.services.interpolator.interpolate(withSingulars(text, values), values, "en-US", {});
  },
} satisfies PostProcessorModule);
void runtime.init({
  lng: START_LANGUAGE,
  fallbackLng: START_LANGUAGE,
  resources: { [START_LANGUAGE]: { translation: zhCN } },
  initAsync: false,
  nsSeparator: false,
  // Texts are shown as plain text, so a value that holds markup needs no escaping.
  interpolation: { escapeValue: false },
  postProcess: "singulars",
});

/**
 * The text of a key in the language in force, with its placeholders filled in. A key that doesn't exist, or a
 * placeholder without a value, is an error of the type check: `t("app.sshSessions", { count: 2 })`.
 */
export type Translate = <Key extends TextKey>(key: Key, ...values: Values<Key>) => string;

/** Looks a text up outside of views. A view uses `useText`, so that it is drawn again in a new language. */
export const t: Translate = (key, ...values) => lookUp(key, ...values);

/** The lookup for views: `const t = useText();`. */
export const useText = (): Translate => useSyncExternalStore(onLanguageChanged, () => lookUp);

let lookUp = createLookup();
onLanguageChanged(() => {
  lookUp = createLookup();
});

/** Another function for each language, so that what was made with the former one is made again. */
function createLookup(): Translate {
  /** Most texts have no placeholders, and are asked for with every drawing of a view. */
  const plainTexts = new Map<string, string>();
  return (key: string, values?: Record<string, string | number>) => {
    if (values) return runtime.t(key, { ...values });
    // Looking such a text up as it stands takes a tenth of the time, and the first frame asks for a hundred.
    const text = plainTexts.get(key) ?? runtime.getResource(runtime.language, "translation", key) ?? runtime.t(key);
    plainTexts.set(key, text);
    return text;
  };
}

/** Whether a key put together from outside words, such as a reason sent by the core, has a text. */
export function hasText(key: string): key is TextKey {
  return typeof runtime.getResource(START_LANGUAGE, "translation", key) === "string";
}

/**
 * A text in which "<strong>" and "</strong>" mark what stands out, as the parts before, between and after the markers.
 * It is split before the values go in, so that a value holding markup stays plain text.
 */
export function splitAtEmphasis<Key extends TextKey>(key: Key, ...values: Values<Key>): string[] {
  const filled: Record<string, string | number> = { ...values[0] };
  return runtime
    .t(key, { skipInterpolation: true })
    .split(/<\/?strong>/)
    .map((part) => part.replace(/{{(\w+)}}/g, (_, name: string) => String(filled[name])));
}

export function currentLanguage(): Language {
  return runtime.language as Language;
}

/** Names in a row, with the separator of the language in force. */
export const joinNames = (names: readonly string[]): string => names.join(currentLanguage() === "zh-CN" ? "、" : ", ");

let chosenLanguage: Language = START_LANGUAGE;

/** Switches this window to a language; done once every lookup answers in it. */
export async function switchLanguage(language: Language): Promise<void> {
  chosenLanguage = language;
  if (language === "en-US" && !runtime.hasResourceBundle(language, "translation")) {
    const { enUS } = await import("./en-US/index.ts");
    runtime.addResourceBundle(language, "translation", enUS);
  }
  // Another choice made while the texts were loading is the newer one. One that is in force would draw everything
  // again.
  if (chosenLanguage === language && runtime.language !== language) await runtime.changeLanguage(language);
}

/** Calls the listener with each new language; the function returned ends that. */
export function onLanguageChanged(listener: (language: Language) => void): () => void {
  runtime.on("languageChanged", listener as (language: string) => void);
  return () => runtime.off("languageChanged", listener as (language: string) => void);
}
