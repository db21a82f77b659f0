import { FALLBACK_FONTS } from "./widget-options.ts";

/** Wide and narrow letters, whose widths differ between a font of one width and any other. */
const SAMPLE = "mmmwwwiiillll";

/** The font that terminals are drawn with when the user has chosen this one. */
export function fontInUse(chosen: string): string {
  const canvas = document.createElement("canvas").getContext("2d");
  const widthWith = (font: string, fallback: string) => {
    if (canvas) canvas.font = `48px ${JSON.stringify(font)}, ${fallback}`;
    return canvas?.measureText(SAMPLE).width;
  };
  // A font that the system lacks is as wide as whatever comes after it.
  const exists = (font: string) => widthWith(font, "serif") === widthWith(font, "monospace");
  return [chosen, ...FALLBACK_FONTS].find(exists) ?? (FALLBACK_FONTS.at(-1) as string);
}
