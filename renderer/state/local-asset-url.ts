/** The address under which the core serves a picture of this computer. */
export function toLocalAssetUrl(path: string): string {
  return `zyravik-local:///${path.replaceAll("\\", "/").split("/").map(encodeURIComponent).join("/")}`;
}
