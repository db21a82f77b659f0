import type { JsonRecord } from "../../bridge/json.ts";
import { defaultSchemes } from "../../bridge/records/color-schemes.ts";
import { type ColorScheme, colorSchemeSchema } from "../../bridge/records/settings.ts";
import type { JsonStore } from "../utils/json-store.ts";
import { mergeSavedList } from "./merge-saved.ts";

export const COLOR_SCHEME_FILE_KINDS = { schemes: "list" } as const;
export const COLOR_SCHEME_DEFAULTS = { schemes: defaultSchemes };

/** The terminal's colour schemes, the built-in ones among them. */
export class ColorSchemeStore {
  readonly #file: JsonStore;

  constructor(file: JsonStore) {
    this.#file = file;
  }

  async getAll(): Promise<ColorScheme[]> {
    return readSchemes(this.#file.read());
  }

  /** Replaces all schemes; with `before`, the list from which the caller made this one, only what he changed. */
  async saveAll(schemes: ColorScheme[], before?: ColorScheme[]): Promise<void> {
    await this.#file.change((content) => {
      content.schemes = mergeSavedList(colorSchemeSchema, before, schemes, readSchemes(content));
    });
  }

  async reset(): Promise<void> {
    await this.#file.change((content) => {
      content.schemes = defaultSchemes;
    });
  }
}

const readSchemes = (content: JsonRecord) => content.schemes as ColorScheme[];
