/**
 * Puts a text on the clipboard. That is done when the function returns, so a later copy wins and a paste gets the text,
 * even if the page is busy. Only when the browser demands a user action first, the core copies the text a moment later.
 */
export async function copyText(text: string): Promise<void> {
  if (!copyAtOnce(text)) await window.zyravik.system.clipboardWrite(text);
}

function copyAtOnce(text: string): boolean {
  let isCopied = false;
  const answer = (event: ClipboardEvent) => {
    // Copies the text in place of what is selected. The browser first asks by "beforecopy" whether it may copy at all.
    event.preventDefault();
    event.stopImmediatePropagation();
    if (event.type !== "copy") return;
    event.clipboardData?.setData("text/plain", text);
    isCopied = true;
  };
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  window.addEventListener("beforecopy" as "copy", answer, options);
  window.addEventListener("copy", answer, options);
  document.execCommand("copy");
  listeners.abort();
  return isCopied;
}
