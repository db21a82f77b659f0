import type { PagePort } from "../types.ts";
import type { CallDesktop, PageCall } from "./page-call.ts";

/** Tells the paths of files that were dropped or chosen, before the asking function returns. Part of `pageScript`. */
export function findFilePaths(calls: typeof PageCall, desktop: CallDesktop): PagePort["pathForFile"] {
  /** The files of the last drop or choice, until the page asks for a path. */
  let offered: File[] = [];
  const paths = new WeakMap<File, string>();

  // Files come by a drop or by a file chooser. Either is announced by an earlier event.
  const onFilesNear = () => desktop(calls.filesNear);
  addEventListener("dragenter", (event) => event.dataTransfer?.types.includes("Files") && onFilesNear(), true);
  addEventListener("click", (event) => (event.target as HTMLInputElement).type === "file" && onFilesNear(), true);
  // A click on a chooser outside the document reaches no listener of the document.
  HTMLInputElement.prototype.click = function () {
    if (this.type === "file") onFilesNear();
    HTMLElement.prototype.click.call(this);
  };
  const offer = (files: FileList | null | undefined) => {
    offered = [...(files ?? [])];
  };
  addEventListener("drop", (event) => offer(event.dataTransfer?.files), true);
  addEventListener("change", ({ target }) => target instanceof HTMLInputElement && offer(target.files), true);

  return (file) => {
    if (!paths.has(file)) {
      // Each stop costs milliseconds, so one answers for all the files that came together.
      const asked = { files: offered.includes(file) ? offered : [file], paths: [] as string[] };
      // The desktop is attached as a debugger while files are near: it fills in the paths and lets the page go on.
      // biome-ignore lint/suspicious/noDebugger: no other way gives the path before this function returns
      debugger;
      for (const [index, path] of asked.paths.entries()) paths.set(asked.files[index] as File, path);
      // Without an answer the desktop is not attached yet, and the page may ask again.
      if (asked.paths.length > 0) offered = [];
    }
    return paths.get(file) ?? "";
  };
}
