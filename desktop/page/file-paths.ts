import type { PagePort } from "../types.ts";
import type { CallDesktop, PageCall } from "./page-call.ts";

/**
 * Lets the desktop find the paths of dropped and chosen files, and returns the function that tells them. The desktop
 * calls the global function `filesName` for the files, and again with their paths. Part of `pageScript`.
 */
export function learnFilePaths(
  calls: typeof PageCall,
  desktop: CallDesktop,
  filesName: string,
): PagePort["pathForFile"] {
  const asked = new Map<number, File[]>();
  const paths = new WeakMap<File, string>();
  let lastId = 0;

  const ask = (files: FileList | null | undefined) => {
    if (!files?.length) return;
    asked.set(++lastId, [...files]);
    desktop(calls.files + lastId);
  };
  addEventListener("drop", ({ dataTransfer }) => ask(dataTransfer?.files), true);
  addEventListener("change", ({ target }) => target instanceof HTMLInputElement && ask(target.files), true);

  Object.defineProperty(window, filesName, {
    value: (id: number, found?: string[]) => {
      const files = asked.get(id) ?? [];
      if (!found) return files;
      asked.delete(id);
      files.forEach((file, index) => void paths.set(file, found[index] ?? ""));
    },
  });
  return (file) => paths.get(file) ?? "";
}
