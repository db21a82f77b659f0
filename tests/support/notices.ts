import type { BrowserContext, Page } from "playwright-core";

interface RecordingPage {
  noticeTexts: Map<Element, string | null>;
}

/** Lets the page record the notices that it shows. */
export async function recordNotices(page: Page): Promise<void> {
  await page.addInitScript(() => {
    const noticeTexts: RecordingPage["noticeTexts"] = new Map();
    new MutationObserver(() => {
      for (const notice of document.querySelectorAll(".notice")) {
        if (!noticeTexts.has(notice) && notice.checkVisibility()) noticeTexts.set(notice, notice.textContent);
      }
    }).observe(document, { childList: true, subtree: true });
    Object.assign(window, { noticeTexts });
  });
}

/** Waits for a notice with this text. It may have gone by itself already: a busy machine can look too late. */
export async function waitForNotice(page: Page, text: string): Promise<void> {
  await page.waitForFunction((wanted) => {
    const { noticeTexts } = window as unknown as RecordingPage;
    return [...noticeTexts.values()].some((shown) => shown?.includes(wanted));
  }, text);
}

/** Gathers the texts of all notices that the windows of the application show from now on. */
export async function collectNotices(context: BrowserContext, texts: string[]): Promise<void> {
  await context.exposeBinding("noteNotice", (_, text: string) => void texts.push(text));
  const watch = () => {
    const seen = new WeakSet<Element>();
    new MutationObserver(() => {
      for (const notice of document.querySelectorAll(".notice")) {
        if (seen.has(notice)) continue;
        seen.add(notice);
        (window as unknown as { noteNotice(text: string): void }).noteNotice(notice.textContent);
      }
    }).observe(document, { childList: true, subtree: true });
  };
  await context.addInitScript(watch);
  for (const page of context.pages()) await page.evaluate(watch);
}
