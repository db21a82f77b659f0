import type { Page } from "playwright-core";

interface NotingPage {
  toldTexts: Map<Element, string | null>;
}

/** Lets the page keep note of the notices that it shows. */
export async function noteNotices(page: Page): Promise<void> {
  await page.addInitScript(() => {
    const toldTexts: NotingPage["toldTexts"] = new Map();
    new MutationObserver(() => {
      for (const notice of document.querySelectorAll(".notice")) {
        if (!toldTexts.has(notice) && notice.checkVisibility()) toldTexts.set(notice, notice.textContent);
      }
    }).observe(document, { childList: true, subtree: true });
    Object.assign(window, { toldTexts });
  });
}

/** Waits for a notice with this text. It may have gone by itself already: a busy machine can look too late. */
export async function isTold(page: Page, text: string): Promise<void> {
  await page.waitForFunction((wanted) => {
    const { toldTexts } = window as unknown as NotingPage;
    return [...toldTexts.values()].some((told) => told?.includes(wanted));
  }, text);
}
