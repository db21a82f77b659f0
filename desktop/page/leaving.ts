import type { CallDesktop, PageCall } from "./page-call.ts";

/** Keeps the window on the application's pages. Other addresses are passed to the desktop. Part of `pageScript`. */
export function stayOnPage(calls: typeof PageCall, desktop: CallDesktop): void {
  // `preventDefault` makes the browser ask before it closes the window, and the desktop answers that question. Loading
  // another of the application's pages needs no question.
  let isLeaving = false;
  addEventListener("beforeunload", (event) => {
    if (!isLeaving) event.preventDefault();
  });
  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument) return;
    if (URL.parse(url)?.origin === location.origin) {
      isLeaving = true;
      // The `beforeunload` event follows this one before the timer runs.
      setTimeout(() => {
        isLeaving = false;
      });
    } else if (event.cancelable) {
      event.preventDefault();
      desktop(calls.outside + url);
    }
  });
  window.open = (address) => {
    desktop(calls.outside + (URL.parse(String(address ?? ""), location.href)?.href ?? ""));
    return null;
  };
  const onLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || event.defaultPrevented) return;
    const wantsWindow =
      event.button === 1 ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      /^(?!_self|_top|_parent)./i.test(link.target);
    if (!wantsWindow) return;
    event.preventDefault();
    desktop(calls.outside + link.href);
  };
  addEventListener("click", onLink);
  addEventListener("auxclick", onLink);
}
