import { type KeyboardEvent, memo, useId, useLayoutEffect, useRef } from "react";
import { useImeCompositionGuard } from "../kit/composition.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { terminalInstanceMap } from "../terminal/terminal-cache.ts";
import { useText } from "../texts/index.ts";
import { CommandHistory } from "./command-history.tsx";
import { ConnectionToggle } from "./connection-toggle.tsx";
import { showLineBreaks } from "./line-breaks.ts";
import { sendCommand } from "./send-command.ts";
import { SHELL_KEYS } from "./shell-keys.ts";
import { useCommandLine } from "./use-command-line.ts";
import { useDoubleControl } from "./use-double-control.ts";
import { useInterruptedLine } from "./use-interrupted-line.ts";
import "./command-input.css";

/** The bar under a terminal: a command line is written in full, and then sent. */
export const CommandInput = memo(function CommandInput({ sessionId }: { sessionId: string }) {
  const t = useText();
  const isConnected = useConnectionStore(({ sessions }) => sessions.get(sessionId)?.status === "connected");
  const field = useRef<HTMLInputElement>(null);
  const listId = useId();
  const line = useCommandLine(sessionId);
  const { isComposing, ...composition } = useImeCompositionGuard();
  useDoubleControl(field);
  useInterruptedLine(sessionId, field);

  const hasSuggestions = isConnected && line.suggestions.length > 0;
  const optionId = (index: number) => `${listId}-${index}`;
  const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
    if (!isComposing(event)) line.handleKey(event);
  };
  const edit = (command: string) => {
    line.setText(command);
    field.current?.focus();
  };

  // The field is about to be disabled and would lose the focus. The terminal takes it, because Enter reconnects there.
  useLayoutEffect(() => {
    if (isConnected || document.activeElement !== field.current) return;
    terminalInstanceMap.get(sessionId)?.widget.focus();
  }, [isConnected, sessionId]);

  return (
    <div className="command-bar">
      <div className="command-bar__line">
        <span className="command-bar__prompt" aria-hidden="true">
          &gt;
        </span>
        <input
          {...composition}
          ref={field}
          className="command-bar__field"
          value={showLineBreaks(line.text)}
          placeholder={t(isConnected ? "commandInput.inputCommand" : "commandInput.notConnected")}
          disabled={!isConnected}
          spellCheck={false}
          autoComplete="off"
          role="combobox"
          aria-autocomplete="list"
          aria-keyshortcuts={SHELL_KEYS}
          aria-expanded={hasSuggestions}
          aria-controls={listId}
          aria-activedescendant={hasSuggestions ? optionId(line.highlighted) : undefined}
          onChange={line.handleChange}
          onPaste={line.handlePaste}
          onKeyDown={handleKey}
          onBlur={line.hideSuggestions}
        />
        {hasSuggestions && (
          <div id={listId} role="listbox" aria-label={t("commandInput.suggestions")} className="command-suggestions">
            {line.suggestions.map((command, index) => (
              <button
                key={optionId(index)}
                type="button"
                id={optionId(index)}
                role="option"
                tabIndex={-1}
                aria-selected={index === line.highlighted}
                className="command-suggestions__option"
                onMouseMove={() => index !== line.highlighted && line.highlight(index)}
                // The focus stays in the field.
                onMouseDown={(event) => event.preventDefault()}
                onClick={() => edit(command)}
              >
                {showLineBreaks(command)}
              </button>
            ))}
          </div>
        )}
      </div>
      <CommandHistory onEdit={edit} onRun={(command) => sendCommand(sessionId, command)} />
      <ConnectionToggle sessionId={sessionId} />
    </div>
  );
});
