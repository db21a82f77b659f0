/** Calls the listener after each change of the window's size, until the returned function is called. */
export function watchWindowSize(onChange: () => void): () => void {
  window.addEventListener("resize", onChange);
  return () => window.removeEventListener("resize", onChange);
}
