import { type PlainTextKey, t as pageText, type Translate } from "../texts/index.ts";
import { byExtension, getLastExt } from "./file-types.ts";

const PLAIN_NAMES = new Map([
  ["dockerfile", "Dockerfile"],
  ["makefile", "Makefile"],
]);

const TRANSLATED_NAMES = new Map<string, PlainTextKey>([
  ["readme", "sftp.fileType.readme"],
  ["readme.md", "sftp.fileType.readme"],
  [".gitignore", "sftp.fileType.gitignore"],
  [".dockerignore", "sftp.fileType.dockerignore"],
  ["package.json", "sftp.fileType.npmPackage"],
]);

export const FILE_TYPE_I18N = byExtension<PlainTextKey>({
  "sftp.fileType.zipArchive": "zip",
  "sftp.fileType.rarArchive": "rar",
  "sftp.fileType.sevenZip": "7z",
  "sftp.fileType.tarArchive": "tar",
  "sftp.fileType.gzArchive": "gz",
  "sftp.fileType.tgzArchive": "tgz",
  "sftp.fileType.bz2Archive": "bz2",
  "sftp.fileType.xzArchive": "xz",
  "sftp.fileType.zstArchive": "zst",
  "sftp.fileType.cHeader": "h",
  "sftp.fileType.config": "conf cfg",
  "sftp.fileType.envVars": "env",
  "sftp.properties": "properties",
  "sftp.fileType.plainText": "txt",
  "sftp.fileType.icon": "ico",
  "sftp.fileType.executable": "exe",
  "sftp.fileType.installer": "msi",
  "sftp.fileType.diskImage": "dmg",
  "sftp.fileType.application": "app",
  "sftp.fileType.binary": "bin",
  "sftp.fileType.installScript": "run",
  "sftp.fileType.pubKey": "pub",
  "sftp.fileType.pemCert": "pem",
  "sftp.fileType.key": "key",
  "sftp.fileType.p12Cert": "p12",
  "sftp.fileType.pfxCert": "pfx",
  "sftp.fileType.crtCert": "crt",
  "sftp.fileType.cerCert": "cer",
  "sftp.fileType.database": "db",
  "sftp.fileType.log": "log",
  "sftp.fileType.lockFile": "lock",
});

/** Labels that are the same in every language. */
export const FILE_TYPE_PLAIN = byExtension<string>({
  JavaScript: "js",
  TypeScript: "ts",
  JSX: "jsx",
  TSX: "tsx",
  Python: "py",
  Ruby: "rb",
  Go: "go",
  Rust: "rs",
  Java: "java",
  Kotlin: "kt",
  C: "c",
  "C++": "cpp",
  "C#": "cs",
  PHP: "php",
  Shell: "sh",
  Bash: "bash",
  Zsh: "zsh",
  HTML: "html htm",
  CSS: "css",
  SCSS: "scss",
  LESS: "less",
  Vue: "vue",
  Svelte: "svelte",
  JSON: "json",
  YAML: "yaml yml",
  XML: "xml",
  TOML: "toml",
  INI: "ini",
  Markdown: "md",
  Word: "doc docx",
  PDF: "pdf",
  Excel: "xls xlsx",
  CSV: "csv",
  PPT: "ppt pptx",
  RTF: "rtf",
  PNG: "png",
  JPEG: "jpg jpeg",
  GIF: "gif",
  SVG: "svg",
  BMP: "bmp",
  WebP: "webp",
  MP4: "mp4",
  AVI: "avi",
  MKV: "mkv",
  MOV: "mov",
  WMV: "wmv",
  FLV: "flv",
  WebM: "webm",
  MP3: "mp3",
  WAV: "wav",
  FLAC: "flac",
  OGG: "ogg",
  AAC: "aac",
  M4A: "m4a",
  SQL: "sql",
  SQLite: "sqlite",
});

/** What the type column says of a file. */
export function getFileTypeLabel(name: string, t: Translate = pageText): string {
  const lowerName = name.toLowerCase();
  const ext = getLastExt(name);
  const key = TRANSLATED_NAMES.get(lowerName) ?? FILE_TYPE_I18N.get(ext);
  if (key) return t(key);
  const plain = PLAIN_NAMES.get(lowerName) ?? FILE_TYPE_PLAIN.get(ext);
  return plain ?? (ext ? t("sftp.fileType.unknownExt", { ext: ext.toUpperCase() }) : t("sftp.fileType.file"));
}
