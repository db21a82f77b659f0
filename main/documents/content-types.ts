const EXTENSIONS_BY_TYPE = {
  "text/plain": ["txt", "md", "log"],
  "text/html": ["html", "htm"],
  "text/css": ["css"],
  "application/javascript": ["js"],
  "application/json": ["json"],
  "text/xml": ["xml"],
  "image/png": ["png"],
  "image/jpeg": ["jpg", "jpeg", "jfif"],
  "image/gif": ["gif"],
  "image/webp": ["webp"],
  "image/svg+xml": ["svg"],
  "image/x-icon": ["ico"],
  "image/bmp": ["bmp"],
  "image/tiff": ["tiff", "tif"],
  "image/heic": ["heic"],
  "image/heif": ["heif"],
  "image/avif": ["avif"],
  "image/apng": ["apng"],
  "audio/mpeg": ["mp3"],
  "audio/wav": ["wav"],
  "audio/flac": ["flac"],
  "audio/ogg": ["ogg"],
  "audio/aac": ["aac"],
  "audio/mp4": ["m4a"],
  "audio/x-ms-wma": ["wma"],
  "audio/ape": ["ape"],
  "audio/midi": ["mid", "midi"],
  "audio/opus": ["opus"],
  "video/mp4": ["mp4", "m4v"],
  "video/x-msvideo": ["avi"],
  "video/x-matroska": ["mkv"],
  "video/quicktime": ["mov"],
  "video/webm": ["webm"],
  "video/x-flv": ["flv", "f4v"],
  "video/x-ms-wmv": ["wmv"],
  "video/3gpp": ["3gp"],
  "video/ogg": ["ogv"],
  "application/pdf": ["pdf"],
  "application/zip": ["zip"],
  "application/x-tar": ["tar"],
  "application/gzip": ["gz"],
};

const MIME = new Map(
  Object.entries(EXTENSIONS_BY_TYPE).flatMap(([type, extensions]) => extensions.map((ending) => [ending, type])),
);

export function getMime(path: string): string {
  const extension = /\.([^.]*)$/.exec(path)?.[1] ?? "";
  return MIME.get(extension.toLowerCase()) ?? "application/octet-stream";
}
