/*
 * Gives an element the handlers for dropping local files on it, and a flag that is true while such
 * files are over it.
 */
import { type DragEvent, useState } from "react";

/** Follows local files that are dragged over an element; other drags pass by. */
export function useFileDrop(onDrop: (data: DataTransfer) => void) {
  const [isDragOver, setDragOver] = useState(false);
  const forFiles = (handle: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!event.dataTransfer.types.includes("Files")) return;
    // Unless the drag events are cancelled, the browser does not allow a drop.
    event.preventDefault();
    event.stopPropagation();
    handle(event);
  };
  const accept = forFiles(({ dataTransfer }) => {
    dataTransfer.dropEffect = "copy";
    setDragOver(true);
  });
  const dropHandlers = {
    onDragEnter: accept,
    onDragOver: accept,
    onDragLeave: forFiles(({ currentTarget, relatedTarget }) => {
      // Moving onto a child also fires a leave event; the flag then has to stay.
      if (!currentTarget.contains(relatedTarget as Node | null)) setDragOver(false);
    }),
    onDrop: forFiles(({ dataTransfer }) => {
      setDragOver(false);
      onDrop(dataTransfer);
    }),
  };
  return { isDragOver, dropHandlers };
}
