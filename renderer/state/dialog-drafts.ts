import { useLayoutEffect, useState } from "react";
import { createStore } from "zustand";

/**
 * What was typed into the open dialogs and is not saved, by a name for each. The core keeps a copy in its memory: after
 * a crash of the page the dialogs open again with it. The values must be fit for JSON.
 */
export const dialogDrafts = createStore<Readonly<Record<string, object>>>(() => ({}));

/** What a dialog that opens after a crash begins with. */
export const keptDraft = <Draft extends object>(name: string): Draft | undefined =>
  dialogDrafts.getState()[name] as Draft | undefined;

/** Keeps the draft until the component goes, or has none any more. */
export function useKeptDraft(name: string, draft: object | undefined): void {
  useLayoutEffect(() => keepDraft(name, draft));
  useLayoutEffect(() => () => keepDraft(name, undefined), [name]);
}

/** A state that is kept in the same way, for a dialog that opens another: what that one is open for. */
export function useKeptState<Value extends object>(name: string) {
  const [value, setValue] = useState(() => keptDraft<Value>(name));
  // After a crash the inner dialog opens one step after the outer one: drawn together, it would lie below that.
  const [isDrawn, setDrawn] = useState(false);
  useLayoutEffect(() => setDrawn(true), []);
  useKeptDraft(name, value);
  return [isDrawn ? value : undefined, setValue] as const;
}

function keepDraft(name: string, draft: object | undefined): void {
  const { [name]: former, ...others } = dialogDrafts.getState();
  if (draft !== former) dialogDrafts.setState(draft ? { ...others, [name]: draft } : others, true);
}
