/*
 * Lists the shortcuts and lets the user record, clear or reset custom combinations in the draft.
 * The recordingId in the draft store says which action is waiting for keys; being a single id, it
 * lets at most one row record at a time. Setting it starts the layout effect, which installs a key
 * listener for the window. A usable key press goes to capture, which checks it, writes it to the
 * draft and sets the id back to null. That runs the effect's cleanup and gives the keyboard back.
 */
import { useLayoutEffect, useRef } from "react";
import { Button } from "../../kit/button.tsx";
import { createImeCompositionTracker } from "../../kit/composition.ts";
import { joinClasses } from "../../kit/join-classes.ts";
import { Table } from "../../kit/table.tsx";
import { notify } from "../../state/notify.ts";
import {
  customBinding,
  findShortcutConflict,
  getShortcutBindings,
  isAllowedShortcutCapture,
  SHORTCUT_DEFINITIONS,
  type ShortcutId,
  setShortcutRecordingActive,
  shortcutFromEvent,
} from "../../state/shortcut-bindings.ts";
import { t, useText } from "../../texts/index.ts";
import { applyDraft, getDraft, useDraft, useDraftStore } from "../draft-store.ts";

/** Modifiers, and what the browser reports for keys that are no key yet. */
const INCOMPLETE_KEYS = ["Control", "Shift", "Alt", "Meta", "AltGraph", "Dead", "Process", "Unidentified"];

export function ShortcutsPage() {
  const t = useText();
  const recordingId = useDraftStore((state) => state.recordingId);
  // The function that recordShortcut returns is the cleanup, so moving to another row or leaving
  // the page removes the old listener before a new one is added.
  useLayoutEffect(() => (recordingId ? recordShortcut(recordingId) : undefined), [recordingId]);
  return (
    <div className="settings-stack">
      <Table className="settings-shortcuts">
        <thead>
          <tr>
            <th>{t("settingsExt.action")}</th>
            <th>{t("settingsExt.shortcut")}</th>
            <th />
          </tr>
        </thead>
        <tbody>
          {SHORTCUT_DEFINITIONS.map((definition) => (
            <ShortcutRow key={definition.id} {...definition} isRecording={definition.id === recordingId} />
          ))}
        </tbody>
      </Table>
      <p className="settings-hint">{t("settingsExt.shortcutsHint")}</p>
    </div>
  );
}

interface ShortcutRowProps {
  /**
   * Also forms the text key of the row's label, so an id needs an entry under settingsExt.
   */
  id: ShortcutId;
  display: string;
  customizable: boolean;
  isRecording: boolean;
}

function ShortcutRow({ id, display, customizable, isRecording }: ShortcutRowProps) {
  const t = useText();
  const custom = useDraft((draft) => customBinding(id, draft.keyboardShortcuts));
  const recordButton = useRef<HTMLButtonElement>(null);
  const clear = () => {
    // Leaves out this action's entry, so that its default combinations apply again.
    const { [id]: _, ...others } = getDraft().keyboardShortcuts;
    setShortcuts(others);
    // Another action may have got a default combination of this one meanwhile.
    for (const combination of getShortcutBindings(id, others)) warnOfConflict(id, combination);
    // The clear button disappears with the custom binding, and the keyboard focus would go with
    // it.
    recordButton.current?.focus();
  };
  return (
    <tr>
      <th scope="row">{t(`settingsExt.${id}`)}</th>
      <td>
        <kbd className={joinClasses(custom && "is-custom")}>{custom || display}</kbd>
        {custom && <span className="settings-shortcuts__tag">{t("settingsExt.shortcutCustom")}</span>}
      </td>
      <td>
        <div className="settings-row">
          {customizable && (
            <Button
              ref={recordButton}
              variant={isRecording ? "primary" : "secondary"}
              size="compact"
              onClick={() => setRecording(isRecording ? null : id)}
            >
              {t(isRecording ? "settingsExt.shortcutRecording" : "settingsExt.shortcutRecord")}
            </Button>
          )}
          {custom && (
            <Button size="compact" onClick={clear}>
              {t("settingsExt.shortcutClear")}
            </Button>
          )}
        </div>
      </td>
    </tr>
  );
}

export function resetShortcuts(): void {
  setShortcuts({});
  notify("success", t("settingsExt.resetShortcutsDone"));
}

const setShortcuts = (keyboardShortcuts: Record<string, string>) => applyDraft({ ...getDraft(), keyboardShortcuts });
const setRecording = (recordingId: ShortcutId | null) => useDraftStore.setState({ recordingId });

/** Takes every key of the window for the action, until the function returned is called. */
function recordShortcut(id: ShortcutId): () => void {
  const { isComposing } = createImeCompositionTracker();
  const handleKey = (event: KeyboardEvent) => {
    // Runs before the checks, so that ignored keys do not reach the page or its other listeners
    // either.
    event.preventDefault();
    event.stopImmediatePropagation();
    // The Enter that pressed the button may still be held down and repeat.
    if (event.repeat || isComposing(event) || INCOMPLETE_KEYS.includes(event.key)) return;
    // Escape ends the recording, even with modifiers held, and therefore cannot be recorded
    // itself.
    if (event.key === "Escape") setRecording(null);
    else capture(id, shortcutFromEvent(event));
  };
  setShortcutRecordingActive(true);
  // The capture phase puts this ahead of handlers deeper in the page; the removal needs the same
  // flag to find the listener.
  window.addEventListener("keydown", handleKey, true);
  return () => {
    window.removeEventListener("keydown", handleKey, true);
    setShortcutRecordingActive(false);
  };
}

function capture(id: ShortcutId, combination: string): void {
  if (!isAllowedShortcutCapture(combination)) {
    notify("warning", t("settingsExt.shortcutNeedsModifier"));
    // Recording goes on, so the user can try another combination at once.
    return;
  }
  // On a conflict the draft keeps its old binding, but the recording ends all the same.
  if (!warnOfConflict(id, combination)) setShortcuts({ ...getDraft().keyboardShortcuts, [id]: combination });
  setRecording(null);
}

/** Returns whether another action answers to the combination. */
function warnOfConflict(id: ShortcutId, combination: string): boolean {
  const conflict = findShortcutConflict(id, combination, getDraft().keyboardShortcuts);
  if (conflict) notify("warning", t("settingsExt.shortcutConflict", { action: t(`settingsExt.${conflict}`) }));
  return conflict !== null;
}
