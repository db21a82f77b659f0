import { useEffect, useState } from "react";
import { onLanguageChanged } from "../../texts/index.ts";
import { nameIconButtons } from "./icon-button-names.ts";
import { acquireTooltipFocusTracking, hasPointerMoved, shouldShowTooltipForFocus } from "./intent.ts";
import { TOOLTIP_DELAY_MS } from "./tooltip.tsx";
import { TooltipBox } from "./tooltip-box.tsx";

interface ActiveTooltip {
  readonly anchor: Element;
  readonly content: string;
}

/**
 * Gives every element with a `data-tooltip` or `title` attribute the kit's tooltip, and icon-only buttons their
 * accessible name. One with `data-tooltip-overflow` shows its own text while that is truncated. Rendered once per
 * window.
 */
export function GlobalTooltipHost() {
  const [visible, setVisible] = useState<ActiveTooltip | null>(null);

  useEffect(() => {
    const stopTooltips = showTooltipsOnDemand(setVisible);
    const stopNaming = nameIconButtons();
    return () => {
      stopTooltips();
      stopNaming();
    };
  }, []);

  return visible && <TooltipBox anchor={visible.anchor}>{visible.content}</TooltipBox>;
}

export type TooltipTarget = { kind: "none" } | { kind: "blocked" } | { kind: "anchor"; anchor: Element };

/** What explains a place of the page: an attribute around it, a tooltip of its own, or nothing. */
function resolveTooltipTarget(target: EventTarget | null): TooltipTarget {
  if (!(target instanceof Element)) return { kind: "none" };
  if (target.closest(".ui-tooltip-anchor, [data-tooltip-boundary]")) return { kind: "blocked" };
  const nearest = target.closest("[data-tooltip], [title], [data-tooltip-overflow]");
  const anchor = nearest && isTruncated(nearest) ? nearest : target.closest("[data-tooltip], [title]");
  return anchor ? { kind: "anchor", anchor } : { kind: "none" };
}

const isTruncated = (element: Element): boolean =>
  element.hasAttribute("data-tooltip-overflow") && element.scrollWidth > element.clientWidth;

/** Listens to the whole page and says which tooltip to show, if any; the function returned ends it. */
function showTooltipsOnDemand(setVisible: (tooltip: ActiveTooltip | null) => void): () => void {
  let active: (ActiveTooltip & { title: string | null }) | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const hide = () => {
    clearTimeout(timer);
    // A title that has come back meanwhile is the newer one.
    if (active?.title && active.anchor.isConnected && !active.anchor.hasAttribute("title")) {
      active.anchor.setAttribute("title", active.title);
    }
    if (active) setVisible(null);
    active = null;
  };

  const show = (anchor: Element) => {
    if (anchor === active?.anchor) return;
    hide();
    const title = anchor.getAttribute("title");
    const content = isTruncated(anchor) ? anchor.textContent : anchor.getAttribute("data-tooltip") || title;
    if (!content) return;
    // With the attribute in place the browser would show a second tooltip of its own.
    if (title) anchor.removeAttribute("title");
    active = { anchor, content, title };
    // A button that was just pressed may have become another meanwhile, as Pause becomes Resume.
    const showNewest = () => setVisible({ anchor, content: anchor.getAttribute("data-tooltip") || content });
    timer = setTimeout(showNewest, TOOLTIP_DELAY_MS);
  };

  const explain = (target: EventTarget | null, isWanted = true) => {
    const resolved = resolveTooltipTarget(target);
    if (resolved.kind === "anchor" && isWanted) show(resolved.anchor);
    else if (resolved.kind === "blocked" || !active?.anchor.isConnected) hide();
  };

  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  document.addEventListener("pointerover", (event) => explain(event.target, hasPointerMoved(event)), options);
  document.addEventListener(
    "pointerout",
    ({ target, relatedTarget }) => {
      if (!active || (relatedTarget instanceof Node && active.anchor.contains(relatedTarget))) return;
      if (target instanceof Node && active.anchor.contains(target)) hide();
    },
    options,
  );
  document.addEventListener(
    "focusin",
    ({ target }) => (shouldShowTooltipForFocus(target) ? explain(target) : hide()),
    options,
  );
  document.addEventListener("focusout", hide, options);
  document.addEventListener("pointerdown", hide, options);
  document.addEventListener("keydown", hide, options);
  window.addEventListener("resize", hide, options);
  window.addEventListener("scroll", hide, options);

  const releaseTracking = acquireTooltipFocusTracking();
  const unsubscribe = onLanguageChanged(hide);
  return () => {
    listeners.abort();
    unsubscribe();
    releaseTracking();
    hide();
  };
}
