const EXPLAINED = "[data-tooltip], [title]";

/**
 * Gives every button that shows only an icon its tooltip as accessible name, also those added later. The function
 * returned ends the watching.
 */
export function nameIconButtons(): () => void {
  examine(document.documentElement);
  const observer = new MutationObserver((changes) => {
    for (const { type, target, addedNodes } of changes) {
      if (type === "attributes") nameIconButton(target as Element);
      for (const node of addedNodes) if (node instanceof Element) examine(node);
    }
  });
  observer.observe(document.documentElement, {
    subtree: true,
    childList: true,
    attributeFilter: ["title", "data-tooltip"],
  });
  return () => observer.disconnect();
}

function examine(root: Element): void {
  if (root.matches(EXPLAINED)) nameIconButton(root);
  for (const element of root.querySelectorAll(EXPLAINED)) nameIconButton(element);
}

function nameIconButton(element: Element): void {
  if (!element.matches("button, [role='button']") || element.matches("[aria-label], [aria-labelledby]")) return;
  const name = element.getAttribute("data-tooltip") || element.getAttribute("title");
  if (name && !element.textContent?.trim()) element.setAttribute("aria-label", name);
}
