import type { Terminal } from "@xterm/xterm";
import { CaseSensitive, Regex } from "lucide-react";
import { type FocusEvent, type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useImeCompositionGuard } from "../kit/composition.ts";
import { FindButton, FindOption } from "../kit/find-buttons.tsx";
import { TextInput } from "../kit/text-input.tsx";
import { useAppStore } from "../state/app-store.ts";
import { useText } from "../texts/index.ts";
import { terminalInstanceMap } from "./terminal-cache.ts";
import "./find-bar.css";

/** Output or a change of size would stop smooth scrolling half-way, and the match would stay out of view. */
function withoutSmoothScrolling<Result>({ options }: Terminal, scroll: () => Result): Result {
  const duration = options.smoothScrollDuration;
  options.smoothScrollDuration = 0;
  try {
    return scroll();
  } finally {
    options.smoothScrollDuration = duration;
  }
}

/** Searches the whole text of a session's terminal, when asked to. */
export function FindBar({ sessionId }: { sessionId: string }) {
  const t = useText();
  const closeFindBar = useAppStore((state) => state.closeFindBar);
  const field = useRef<HTMLInputElement>(null);
  /** What had the focus before. */
  const former = useRef<Element>(null);
  const [text, setText] = useState("");
  const [caseSensitive, setCaseSensitive] = useState(false);
  const [regex, setRegex] = useState(false);
  const [isFound, setIsFound] = useState<boolean>();
  const { isComposing, ...composition } = useImeCompositionGuard();

  useEffect(() => field.current?.focus(), []);
  useEffect(() => {
    // The terminal forgets what is marked when its height changes, so it makes room for the bar before the first
    // search.
    terminalInstanceMap.get(sessionId)?.fitNow();
    return () => leaveSearch(sessionId, former.current);
  }, [sessionId]);

  function find(direction: "findNext" | "findPrevious"): void {
    const terminal = terminalInstanceMap.get(sessionId);
    try {
      const search = () => terminal?.search[direction](text, { caseSensitive, regex });
      setIsFound(text && terminal ? withoutSmoothScrolling(terminal.widget, search) : undefined);
    } catch {
      setIsFound(undefined); // not a valid expression yet
    }
  }

  function noteFormer({ currentTarget, relatedTarget }: FocusEvent): void {
    if (relatedTarget && !currentTarget.contains(relatedTarget)) former.current = relatedTarget;
  }

  function handleKey(event: KeyboardEvent): void {
    if (isComposing(event)) return;
    if (event.key === "Enter" && event.target === field.current) find(event.shiftKey ? "findPrevious" : "findNext");
    else if (event.key === "Escape") closeFindBar();
    else return;
    event.preventDefault();
  }

  return (
    <search className="find-bar" onFocus={noteFormer} onKeyDown={handleKey}>
      <TextInput
        density="compact"
        {...composition}
        ref={field}
        value={text}
        placeholder={t("findBar.placeholder")}
        aria-label={t("findBar.placeholder")}
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => {
          setText(event.target.value);
          setIsFound(undefined);
        }}
      />
      <FindOption
        icon={CaseSensitive}
        label={t("findBar.caseSensitive")}
        isOn={caseSensitive}
        onSet={setCaseSensitive}
      />
      <FindOption icon={Regex} label={t("findBar.regex")} isOn={regex} onSet={setRegex} />
      <FindButton action="previous" disabled={!text} onClick={() => find("findPrevious")} />
      <FindButton action="next" disabled={!text} onClick={() => find("findNext")} />
      <output className="find-bar__result">
        {isFound !== undefined && t(isFound ? "findBar.found" : "findBar.noResult")}
      </output>
      <FindButton action="close" onClick={closeFindBar} />
    </search>
  );
}

/** Leaves no match marked, and gives the focus back to the text field that had it, or else to the terminal. */
function leaveSearch(sessionId: string, former: Element | null): void {
  const terminal = terminalInstanceMap.get(sessionId);
  terminal?.search.clearDecorations();
  terminal?.widget.clearSelection();
  if (former instanceof HTMLInputElement && former.isConnected && !former.disabled) former.focus();
  else terminal?.widget.focus();
}
