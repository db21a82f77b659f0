import { Clock, Copy, Play, Trash2 } from "lucide-react";
import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import { useBorrowedFocus } from "../kit/borrowed-focus.ts";
import { Button } from "../kit/button.tsx";
import { WorkbenchIconButton } from "../kit/workbench-controls.tsx";
import { useAppStore } from "../state/app-store.ts";
import { copyText } from "../state/copy-text.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { t as text, useText } from "../texts/index.ts";
import { showLineBreaks } from "./line-breaks.ts";
import "./command-history.css";

const LISTED_COMMANDS = 50;

interface CommandHistoryProps {
  /** Puts a command into the bar's field. */
  onEdit(command: string): void;
  onRun(command: string): void;
}

/** The button that opens the list of earlier commands, with that list. */
export function CommandHistory({ onEdit, onRun }: CommandHistoryProps) {
  const t = useText();
  const [isOpen, setOpen] = useState(false);
  const root = useRef<HTMLDivElement>(null);
  const close = () => setOpen(false);
  usePressOutside(root, isOpen, close);

  const closeByKey = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || !isOpen) return;
    event.preventDefault();
    close();
  };
  const closeAfter = (action: (command: string) => unknown) => (command: string) => {
    close();
    void action(command);
  };

  const name = t("commandInput.commandHistory");
  return (
    <div ref={root} role="none" className="command-history" onKeyDown={closeByKey}>
      <WorkbenchIconButton
        icon={<Clock aria-hidden="true" />}
        tooltip={name}
        aria-label={name}
        aria-expanded={isOpen}
        selected={isOpen}
        onClick={() => setOpen(!isOpen)}
      />
      {isOpen && (
        <HistoryList onEdit={closeAfter(onEdit)} onRun={closeAfter(onRun)} onCopy={closeAfter(copy)} onClose={close} />
      )}
    </div>
  );
}

function usePressOutside(root: RefObject<HTMLElement | null>, isOpen: boolean, close: () => void): void {
  const newest = useRef(close);
  newest.current = close;
  useEffect(() => {
    if (!isOpen) return;
    const press = (event: MouseEvent) => {
      if (!root.current?.contains(event.target as Node)) newest.current();
    };
    document.addEventListener("mousedown", press, true);
    return () => document.removeEventListener("mousedown", press, true);
  }, [root, isOpen]);
}

interface HistoryListProps extends CommandHistoryProps {
  onCopy(command: string): void;
  onClose(): void;
}

function HistoryList({ onEdit, onRun, onCopy, onClose }: HistoryListProps) {
  const t = useText();
  const list = useRef<HTMLElement>(null);
  const takeFocus = () => list.current?.focus();
  useBorrowedFocus(list, takeFocus, onClose);
  const history = useAppStore((state) => state.commandHistory);
  const removeCommand = useAppStore((state) => state.removeCommandHistory);
  const clearHistory = useAppStore((state) => state.clearCommandHistory);
  const commands = [...new Set(history.map(({ cmd }) => cmd).reverse())].slice(0, LISTED_COMMANDS);
  const action = (name: string, icon: ReactNode, run: () => void) => (
    <Button size="compact" iconOnly icon={icon} tooltip={name} aria-label={name} onClick={run} />
  );
  return (
    <section
      ref={list}
      role="dialog"
      tabIndex={-1}
      className="command-history__popup"
      aria-label={t("commandInput.commandHistory")}
      // The button that is pressed may be about to go.
      onClickCapture={takeFocus}
    >
      <header className="command-history__header">
        {t("commandInput.historyCount", { count: history.length })}
        <Button
          size="compact"
          onClick={() => {
            clearHistory();
            onClose();
          }}
        >
          {t("commandInput.clear")}
        </Button>
      </header>
      {commands.length === 0 && <p className="command-history__empty">{t("commandInput.noHistory")}</p>}
      <ul>
        {commands.map((command) => (
          <li key={command} className="command-history__entry">
            <button type="button" data-tooltip={command} onClick={() => onEdit(command)}>
              {showLineBreaks(command)}
            </button>
            {action(t("commandInput.runCommand"), <Play aria-hidden="true" />, () => onRun(command))}
            {action(t("commandInput.copyCommand"), <Copy aria-hidden="true" />, () => onCopy(command))}
            {action(t("commandInput.deleteRecord"), <Trash2 aria-hidden="true" />, () => removeCommand(command))}
          </li>
        ))}
      </ul>
    </section>
  );
}

async function copy(command: string): Promise<void> {
  try {
    await copyText(command);
    notify("success", text("commandInput.commandCopied"));
  } catch (reason) {
    const error = errorMessage(reason) || text("commandInput.clipboardUnavailable");
    notify("error", text("commandInput.copyFailed", { error }));
  }
}
