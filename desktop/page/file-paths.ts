import type { PagePort } from "../types.ts";
import type { CallDesktop, PageCall } from "./page-call.ts";

/** Returns the function that gives the path of a dropped or chosen file synchronously. Part of `pageScript`. */
export function findFilePaths(calls: typeof PageCall, desktop: CallDesktop): PagePort["pathForFile"] {
  /** The files of the last drop or choice, until the page has asked for a path. */
  let offered: File[] = [];
  const paths = new WeakMap<File, string>();

  // The desktop has to attach its debugger before the page asks for a path. It is told to when files are dragged over
  // the page or a file input is clicked, which comes before the drop or the choice.
  const expectFiles = () => desktop(calls.expectFiles);
  addEventListener("dragenter", (event) => event.dataTransfer?.types.includes("Files") && expectFiles(), true);
  addEventListener("click", (event) => (event.target as HTMLInputElement).type === "file" && expectFiles(), true);
  // A script can click a file input that is not part of the document. The click listener above does not see that.
  HTMLInputElement.prototype.click = function () {
    if (this.type === "file") expectFiles();
    HTMLElement.prototype.click.call(this);
  };
  const offer = (files: FileList | null | undefined) => {
    offered = [...(files ?? [])];
  };
  addEventListener("drop", (event) => offer(event.dataTransfer?.files), true);
  addEventListener("change", ({ target }) => target instanceof HTMLInputElement && offer(target.files), true);

  return (file) => {
    if (!paths.has(file)) {
      // Each pause takes milliseconds, so one pause gets the paths of all files that were dropped or chosen together.
      const asked = { files: offered.includes(file) ? offered : [file], paths: [] as string[] };
      // The desktop's debugger pauses the page here, fills in `asked.paths` and resumes the page.
      // biome-ignore lint/suspicious/noDebugger: no other way gives the path before this function returns
      debugger;
      for (const [index, path] of asked.paths.entries()) paths.set(asked.files[index] as File, path);
      // Without paths the debugger was not attached yet. The files are kept, so that the page can ask again.
      if (asked.paths.length > 0) offered = [];
    }
    return paths.get(file) ?? "";
  };
}
