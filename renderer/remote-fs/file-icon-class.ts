import { byExtension, getLastExt } from "./file-types.ts";

/** Each icon is named after one extension. These are the other extensions that share it. */
const OTHER_EXTENSIONS: Record<string, string> = {
  wma: "mp3 wav flac ogg aac m4a ape mid opus",
  mp4: "m4v 3gp f4v",
  swf: "flv",
  compress: "zip rar 7z tar gz tgz bz2 xz",
  doc: "docx",
  xls: "xlsx csv",
  ppt: "pptx",
  png: "svg tiff tif heic avif",
  js: "jsx tsx ts cjs mjs vue svelte",
  html: "htm xhtml",
  css: "scss less sass",
  sh: "bash zsh bat cmd ps1",
  java: "c cpp h hpp cs swift kt scala",
  py: "rb go rs r",
  log: "txt md",
  xml: "yml yaml toml ini cfg conf env",
};
const SHARED_ICONS = byExtension(OTHER_EXTENSIONS);

const OWN_ICONS = new Set(
  `swf webm webp wma wmv xls xml access apk avi bmp cdr compress css doc gif html ico java js jpeg jpg json log lua mkv
  mov mp4 mpg mpeg pdf php png ppt py rm rmvb sh sql`.split(/\s+/),
);

export function getFileIconClass(name: string, isDirectory: boolean): string {
  if (isDirectory) return "folder-icon";
  const ext = getLastExt(name);
  return `${OWN_ICONS.has(ext) ? ext : (SHARED_ICONS.get(ext) ?? "file")}-icon`;
}
