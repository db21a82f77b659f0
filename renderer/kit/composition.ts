import { useState } from "react";

/** How long after a composition its last key may still arrive, in milliseconds. */
const END_GUARD_MS = 16;
/** The key code that browsers give to keys which an input method takes. */
export const IME_KEY_CODE = 229;

interface ComposedKey {
  readonly isComposing?: boolean;
  readonly keyCode?: number;
  readonly nativeEvent?: ComposedKey;
}

export interface ImeCompositionTracker {
  start(): void;
  end(now?: number): void;
  /** Whether a key belongs to a composition, so that its Enter confirms a word and nothing else. */
  isComposing(event: ComposedKey, now?: number): boolean;
}

/** Follows the composing of text with an input method, as for Chinese, in one field. */
export function createImeCompositionTracker(endGuardMs = END_GUARD_MS): ImeCompositionTracker {
  let composing = false;
  let endedAt = Number.NEGATIVE_INFINITY;
  return {
    start() {
      composing = true;
    },
    end(now = performance.now()) {
      composing = false;
      endedAt = now;
    },
    isComposing(event, now = performance.now()) {
      const inComposition = (key?: ComposedKey) => key?.isComposing === true || key?.keyCode === IME_KEY_CODE;
      return composing || inComposition(event) || inComposition(event.nativeEvent) || now - endedAt <= endGuardMs;
    },
  };
}

/**
 * A tracker for the field of a component: give it the field's composition events, and ask it before acting on a key.
 */
export function useImeCompositionGuard() {
  const [guard] = useState(() => {
    const tracker = createImeCompositionTracker();
    return {
      onCompositionStart: () => tracker.start(),
      onCompositionEnd: () => tracker.end(),
      isComposing: (event: ComposedKey) => tracker.isComposing(event),
    };
  });
  return guard;
}
