export const BRAND_NAME = "Zyravik";
/** The letters that the name shares with the slogan. */
export const BRAND_PREFIX_LENGTH = 4;

export interface SplitSlogan {
  terminal: string;
  world: string;
  /** Where the second word begins in the slogan. */
  worldOffset: number;
}

/** Parts a slogan at its first wide gap, or else at its first blank. */
export function splitSloganText(text: string): SplitSlogan {
  const gap = / {2,}/.exec(text) ?? / /.exec(text);
  if (!gap) return { terminal: text, world: "", worldOffset: 0 };
  const worldOffset = gap.index + gap[0].length;
  return { terminal: text.slice(0, gap.index), world: text.slice(worldOffset), worldOffset };
}
