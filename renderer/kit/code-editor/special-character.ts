/*
 * Provides the decoration that draws a visible sign over a character given by its code.
 */
import { Decoration, type EditorView, WidgetType } from "@codemirror/view";

const FIRST_CONTROL_PICTURE = 0x2400;

/** A sign in place of a character that would not be seen, or would turn the writing direction. */
class SpecialCharacter extends WidgetType {
  readonly #code: number;

  constructor(code: number) {
    super();
    this.#code = code;
  }

  /**
   * Equal codes look the same, so the editor can keep the element already drawn.
   */
  override eq(other: SpecialCharacter): boolean {
    return other.#code === this.#code;
  }

  override toDOM({ state }: EditorView): HTMLElement {
    const sign = document.createElement("span");
    sign.className = "cm-specialChar";
    // Code 0x1b becomes U+241B, its control picture; 0x200b has none there and becomes a dot.
    sign.textContent = this.#code < 32 ? String.fromCharCode(FIRST_CONTROL_PICTURE + this.#code) : "•";
    sign.title = `${state.phrase("Control character")} U+${this.#code.toString(16).toUpperCase().padStart(4, "0")}`;
    sign.ariaLabel = sign.title;
    return sign;
  }

  /**
   * Lets the editor handle events on the sign, such as clicks.
   */
  override ignoreEvent(): boolean {
    return false;
  }
}

export const signFor = (code: number): Decoration => Decoration.replace({ widget: new SpecialCharacter(code) });
