/** The colours of a scheme: "#rgb", "#rrggbb" or "#rrggbbaa". */
export const HEX_COLOR = /^#([0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i;

/** Returns any of these forms as "#rrggbb", without the opacity. */
export const opaqueColor = (color: string): string =>
  color.length === 4 ? color.replace(/\w/g, "$&$&") : color.slice(0, 7);

/** What lies under a colour with an opacity is not known, so it never counts as dark. */
export function isDarkColor(color: string): boolean {
  if (!HEX_COLOR.test(color) || color.length > 7) return false;
  const component = (start: number) => Number.parseInt(opaqueColor(color).slice(start, start + 2), 16);
  return (0.299 * component(1) + 0.587 * component(3) + 0.114 * component(5)) / 255 < 0.5;
}
