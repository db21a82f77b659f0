import { AUDIO_EXTS, getExt, IMAGE_EXTS, PDF_EXT, TEXT_EXTS, VIDEO_EXTS } from "../../remote-fs/file-types.ts";

export const PREVIEW_TITLES = {
  image: "filePreview.imagePreview",
  audio: "filePreview.audioPreview",
  video: "filePreview.videoPreview",
  pdf: "filePreview.pdfPreview",
  text: "filePreview.textView",
  unsupported: "filePreview.genericPreview",
} as const;

export function previewKindOf(name: string): keyof typeof PREVIEW_TITLES {
  const extension = getExt(name);
  if (IMAGE_EXTS.has(extension)) return "image";
  if (AUDIO_EXTS.has(extension)) return "audio";
  if (VIDEO_EXTS.has(extension)) return "video";
  if (extension === PDF_EXT) return "pdf";
  return TEXT_EXTS.has(extension) ? "text" : "unsupported";
}
