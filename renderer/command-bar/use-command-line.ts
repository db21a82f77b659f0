import { type ChangeEvent, type ClipboardEvent, type KeyboardEvent, useEffect, useState } from "react";
import { hasCommandKey } from "../kit/typed-keys.ts";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { onSessionReleased } from "../state/session-lifecycle.ts";
import { lineWithoutEcho } from "../terminal/run-command-line.ts";
import { readLineBreaks, showLineBreaks } from "./line-breaks.ts";
import { sendCommand } from "./send-command.ts";
import { editAsInShell } from "./shell-keys.ts";

const SUGGESTION_COUNT = 5;

interface CommandLine {
  text: string;
  /** Which entry of the history stands in the field, from the newest; -1 for none. */
  position: number;
  /** Earlier commands that begin with the text. */
  suggestions: readonly string[];
  highlighted: number;
}

const lineOf = (text: string): CommandLine => ({ text, position: -1, suggestions: [], highlighted: 0 });

/** Newest first. A command that was sent in several sessions stands there for each of them. */
const commandHistory = (): string[] =>
  useAppStore
    .getState()
    .commandHistory.map(({ cmd }) => cmd)
    .reverse();

/** What stands in the bar of each session. Only the session in front has a bar on the screen. */
const unsentLines = new Map<string, string>();
onSessionReleased((sessionId) => unsentLines.delete(sessionId));

export const getUnsentLine = (sessionId: string): string => unsentLines.get(sessionId) ?? "";
export const restoreUnsentLine = (sessionId: string, text: string): void => void unsentLines.set(sessionId, text);

/** What is typed in a command bar, and what the keys do with it. */
export function useCommandLine(sessionId: string) {
  const [line, setLine] = useState(() => lineOf(getUnsentLine(sessionId)));
  useEffect(() => void unsentLines.set(sessionId, line.text), [sessionId, line.text]);
  const setText = (text: string) => setLine(lineOf(text));
  const hideSuggestions = () => setLine((current) => ({ ...current, suggestions: [] }));

  function handleChange({ target }: ChangeEvent<HTMLInputElement>): void {
    const value = readLineBreaks(target.value);
    const matches = value.length > 1 ? commandHistory().filter((command) => command.startsWith(value)) : [];
    setLine({ ...lineOf(value), suggestions: matches.slice(0, SUGGESTION_COUNT) });
  }

  /** The browser would put blanks in the place of line breaks, and make one command of several. */
  function handlePaste(event: ClipboardEvent): void {
    const pasted = event.clipboardData.getData("text/plain").replace(/[\r\n]+$/, "");
    if (!/[\r\n]/.test(pasted)) return;
    event.preventDefault();
    document.execCommand("insertText", false, showLineBreaks(pasted));
  }

  /** Returns whether the key was for the bar. */
  function takeKey(event: KeyboardEvent<HTMLInputElement>): boolean {
    const { key, shiftKey } = event;
    if (key === "Enter") submit();
    // Alt with an arrow shows or hides a part of the window, and must not change the text too.
    else if (hasCommandKey(event.nativeEvent)) return editAsInShell(event);
    else if (line.suggestions.length > 0) return takeSuggestionKey(key, shiftKey);
    else if (key === "ArrowUp") browse(1);
    else if (key === "ArrowDown") browse(-1);
    else return false;
    return true;
  }

  function submit(): void {
    if (!line.text.trim()) return;
    sendCommand(sessionId, line.text);
    setText("");
  }

  function takeSuggestionKey(key: string, shiftKey: boolean): boolean {
    const { suggestions, highlighted } = line;
    const highlight = (index: number) =>
      setLine({ ...line, highlighted: (index + suggestions.length) % suggestions.length });
    if (key === "ArrowUp") highlight(highlighted - 1);
    else if (key === "ArrowDown") highlight(highlighted + 1);
    else if (key === "ArrowRight" || (key === "Tab" && !shiftKey)) setText(suggestions[highlighted] ?? line.text);
    else if (key === "Escape") hideSuggestions();
    else return false;
    return true;
  }

  function browse(step: 1 | -1): void {
    // The last line enters the history only with its echo, for which a far server takes its time.
    const history = [lineWithoutEcho(sessionId) ?? [], commandHistory()].flat();
    const position = Math.max(-1, Math.min(line.position + step, history.length - 1));
    if (step === 1 && position < 0) return;
    setLine({ ...lineOf(history[position] ?? ""), position });
  }

  function handleKey(event: KeyboardEvent<HTMLInputElement>): void {
    if (useConnectionStore.getState().sessions.has(sessionId) && takeKey(event)) event.preventDefault();
  }

  return {
    ...line,
    setText,
    hideSuggestions,
    highlight: (highlighted: number) => setLine({ ...line, highlighted }),
    handleChange,
    handlePaste,
    handleKey,
  };
}
