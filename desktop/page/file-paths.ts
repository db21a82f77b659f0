import type { PagePort } from "../types.ts";
import type { LocalFile } from "../window/file-paths.ts";
import type { CallDesktop, PageCall } from "./page-call.ts";

/** Tells the paths of files that were dropped or chosen, before the asking function returns. Part of `pageScript`. */
export function findFilePaths(calls: typeof PageCall, desktop: CallDesktop): PagePort["pathForFile"] {
  /** The files of the last drop or choice, until the page asks for a path. */
  let offered: File[] = [];
  const paths = new WeakMap<File, string>();
  const remember = (file: File, answer: LocalFile | null) => {
    paths.set(file, answer?.path ?? "");
    if (!answer) return;
    // The browser would look at the disk each time that the page reads the size, and knows folders only during a drop.
    Object.defineProperty(file, "size", { value: answer.size });
    if (answer.isDirectory) Object.defineProperty(file, "type", { value: "inode/directory" });
  };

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
      const asked = { files: offered.includes(file) ? offered : [file], answers: [] as (LocalFile | null)[] };
      // The desktop is attached as a debugger while files are near: it fills in the answers and lets the page go on.
      // biome-ignore lint/suspicious/noDebugger: no other way gives the path before this function returns
      debugger;
      for (const [index, answer] of asked.answers.entries()) remember(asked.files[index] as File, answer);
      // Without an answer the desktop is not attached yet, and the page may ask again.
      if (asked.answers.length > 0) offered = [];
    }
    return paths.get(file) ?? "";
  };
}
