import { type RefObject, useLayoutEffect } from "react";
import { onSessionReleased } from "../state/session-lifecycle.ts";
import { getUnsentLine } from "./use-command-line.ts";

/** The sessions in which the user was last in the command bar, and not in the terminal. */
const typedInBar = new Set<string>();
onSessionReleased((sessionId) => typedInBar.delete(sessionId));

/** Whoever looks at another tab in the middle of a command goes on with it when he comes back. */
export function useInterruptedLine(sessionId: string, field: RefObject<HTMLInputElement | null>): void {
  useLayoutEffect(() => {
    if (typedInBar.has(sessionId) && getUnsentLine(sessionId)) field.current?.focus();
    const follow = ({ target }: FocusEvent) => {
      if (target === field.current) typedInBar.add(sessionId);
      else if ((target as Element).matches(".terminal-pane__screen")) typedInBar.delete(sessionId);
    };
    document.addEventListener("focusin", follow);
    return () => document.removeEventListener("focusin", follow);
  }, [sessionId, field]);
}
