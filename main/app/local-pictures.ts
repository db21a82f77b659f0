import fs from "node:fs/promises";
import path from "node:path";
import { LOCAL_ASSET_SCHEME, type PageResponse } from "../../desktop/types.ts";

const CONTENT_TYPES = new Map([
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["png", "image/png"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["bmp", "image/bmp"],
  ["ico", "image/x-icon"],
]);

/** The pictures on the disk that pages may show. */
export interface LocalAssetRoots {
  /** Pictures that the settings name or that the user has just picked. They may lie anywhere, and may be links. */
  chosenFiles: (string | null | undefined)[];
  /** Directories whose pictures may all be shown. Links that lead out of them are refused. */
  folders: string[];
}

/** Answers the request for a picture, whose path is part of the address. */
export async function answerPictureRequest(address: string, roots: LocalAssetRoots): Promise<PageResponse> {
  try {
    const file = filePathOf(address);
    const contentType = CONTENT_TYPES.get(file.slice(file.lastIndexOf(".") + 1).toLowerCase());
    if (!contentType || !(await isAllowedLocalAssetPath(file, roots))) return { status: 403 };
    return { status: 200, headers: { "Content-Type": contentType }, body: await fs.readFile(file) };
  } catch {
    return { status: 404 };
  }
}

function filePathOf(address: string): string {
  const decoded = decodeURIComponent(address.slice(`${LOCAL_ASSET_SCHEME}///`.length));
  if (process.platform === "win32") return decoded.replaceAll("/", "\\");
  return decoded.startsWith("/") ? decoded : `/${decoded}`;
}

async function isAllowedLocalAssetPath(file: string, { chosenFiles, folders }: LocalAssetRoots) {
  if (chosenFiles.some((chosen) => chosen && canonicalPath(chosen) === canonicalPath(file))) return true;
  for (const folder of folders) if (await isRealPathWithin(file, folder)) return true;
  return false;
}

const canonicalPath = (file: string) => {
  const absolute = path.resolve(file);
  return process.platform === "win32" ? absolute.toLowerCase() : absolute;
};

async function isRealPathWithin(file: string, folder: string): Promise<boolean> {
  try {
    const [realFile, realFolder] = await Promise.all([fs.realpath(file), fs.realpath(folder)]);
    const way = path.relative(canonicalPath(realFolder), canonicalPath(realFile));
    return way !== "" && way !== ".." && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way);
  } catch {
    return false;
  }
}
