import { ChevronLeft, ChevronRight } from "lucide-react";
import { Button, type ButtonProps } from "../../kit/button.tsx";
import { useText } from "../../texts/index.ts";
import type { Preview, PreviewTarget } from "./preview-store.ts";

export interface PreviewViewProps {
  preview: Preview;
  /** What Previous and Next go through. The shown file need not be among them. */
  files: readonly PreviewTarget[];
  onNavigate(target: PreviewTarget): unknown;
  onClose(): void;
}

/** The shown file's position from 1, or 0 without one, and the moves to the neighbours that it has. */
export function navigationOf({ preview, files, onNavigate }: PreviewViewProps) {
  const index = files.findIndex(({ path }) => path === preview.path);
  const moveTo = (target?: PreviewTarget) => target && (() => void onNavigate(target));
  return { position: index + 1, previous: moveTo(files[index - 1]), next: moveTo(files[index + 1]) };
}

/** Disabled without `onClick`. */
export function NavigationButton({ direction, ...button }: { direction: "previous" | "next" } & ButtonProps) {
  const t = useText();
  const name = t(`filePreview.${direction}`);
  const icon = direction === "previous" ? <ChevronLeft /> : <ChevronRight />;
  return (
    <Button
      size="compact"
      {...button}
      iconOnly
      icon={icon}
      tooltip={name}
      aria-label={name}
      disabled={!button.onClick}
    />
  );
}

const KEEPS_KEYS_AND_WHEEL = `input, textarea, select, button, audio, video, iframe, .code-editor,
  [contenteditable]:not([contenteditable="false"]), [role="textbox"], [role="slider"]`;

export const blocksPreviewNavigation = (target: EventTarget): boolean =>
  target instanceof Element && target.closest(KEEPS_KEYS_AND_WHEEL) !== null;

export function hasScrollablePreviewAncestor(target: EventTarget | null, surface: Element): boolean {
  if (!(target instanceof Element) || target === surface) return false;
  const { overflowX, overflowY } = getComputedStyle(target);
  const scrolls = (overflow: string) => ["auto", "scroll", "overlay"].includes(overflow);
  return (
    (scrolls(overflowY) && target.scrollHeight > target.clientHeight) ||
    (scrolls(overflowX) && target.scrollWidth > target.clientWidth) ||
    hasScrollablePreviewAncestor(target.parentElement, surface)
  );
}
