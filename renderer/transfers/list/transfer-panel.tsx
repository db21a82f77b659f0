import { Download, X } from "lucide-react";
import { type FocusEvent, type KeyboardEvent, type MouseEvent, useDeferredValue, useEffect, useRef } from "react";
import { flushSync } from "react-dom";
import { useBorrowedFocus } from "../../kit/borrowed-focus.ts";
import { Button } from "../../kit/button.tsx";
import { SegmentedControl } from "../../kit/segmented-control.tsx";
import { isModifier, isTextField } from "../../kit/typed-keys.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { useText } from "../../texts/index.ts";
import { TransferQuestions } from "../transfer-questions.tsx";
import { cancelAllActive, retryAllFailed } from "./actions.ts";
import { countActive, FILTERS, failedInThisRun, rowsByFilter } from "./filters.ts";
import { chooseFilter, followRowsInPopover, usePopoverStore } from "./popover-store.ts";
import { TransferRateControl } from "./rate-control.tsx";
import { TransferList } from "./transfer-list.tsx";
import "./transfer-panel.css";

const setOpen = (isOpen: boolean) => usePopoverStore.setState({ isOpen });

function close(): void {
  // A focused field that is removed would not apply its text.
  const { activeElement } = document;
  if (activeElement?.closest(".transfer-popover")) (activeElement as HTMLElement).blur();
  setOpen(false);
}

const focusFilter = (container: HTMLElement | null) =>
  container?.querySelector<HTMLElement>('.ui-segmented [aria-pressed="true"]')?.focus();

/** The title bar's button with the list of transfers below it. Opening by itself, the list leaves the focus alone. */
export function TransferPanel() {
  const t = useText();
  const isOpen = usePopoverStore((state) => state.isOpen);
  const count = useSftpStore(({ transfers }) => countActive(transfers));
  const root = useRef<HTMLDivElement>(null);

  useEffect(followRowsInPopover, []);
  useEffect(() => closeByEscapeAfterClick(root.current), []);
  useEffect(() => {
    if (!isOpen) return;
    const closeOnPressOutside = ({ target }: globalThis.MouseEvent) => {
      // A question of the list itself, such as that of "Cancel all", leaves it open.
      // The notices lie beside the open list. If it closed, they would move away under the pointer.
      if (!(target instanceof Element) || target.closest(".transfer-panel, .dialog-overlay, .notifications")) return;
      close();
    };
    document.addEventListener("mousedown", closeOnPressOutside, true);
    return () => document.removeEventListener("mousedown", closeOnPressOutside, true);
  }, [isOpen]);

  function toggle({ detail }: MouseEvent): void {
    if (isOpen) close();
    else flushSync(() => setOpen(true));
    // Opened by a key, the list takes the focus, but not from a field in which the user was typing.
    const { activeElement } = document;
    if (detail === 0 && !(activeElement && isTextField(activeElement))) focusFilter(root.current);
  }

  return (
    <div ref={root} className="transfer-panel">
      <Button
        className="transfer-panel__trigger"
        icon={<Download aria-hidden="true" />}
        iconOnly={count === 0}
        selected={isOpen}
        tooltip={count > 0 ? t("transferPanel.activeTooltip", { count }) : t("transferPanel.records")}
        aria-label={count > 0 ? t("transferPanel.activeAria", { count }) : t("transferPanel.records")}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        data-transfer-trigger
        onClick={toggle}
      >
        <span className="transfer-panel__badge">{count}</span>
      </Button>
      {isOpen && <TransferPopover />}
      <TransferQuestions />
    </div>
  );
}

/**
 * A click leaves the focus where the user was typing. Right after it, Escape is meant for the list all the same, and not
 * for the shell, which would take the next letter together with it.
 */
function closeByEscapeAfterClick(panel: HTMLElement | null): () => void {
  let isClicked = false;
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  const follow = (key: globalThis.KeyboardEvent) => {
    if (isModifier(key)) return;
    const isMeant = isClicked && key.key === "Escape" && !panel?.contains(key.target as Node);
    isClicked = false;
    if (!isMeant || !usePopoverStore.getState().isOpen) return;
    key.preventDefault();
    key.stopPropagation();
    close();
  };
  window.addEventListener("keydown", follow, options);
  panel?.addEventListener("mousedown", () => (isClicked = true), options);
  return () => listeners.abort();
}

function TransferPopover() {
  const t = useText();
  const { filter, batchAction } = usePopoverStore();
  // Deferred, so that typing stays quick while thousands of rows change.
  const groups = rowsByFilter(useDeferredValue(useSftpStore((state) => state.transfers)));
  const closeOnEscape = (event: KeyboardEvent) => event.key === "Escape" && close();
  const element = useRef<HTMLDivElement>(null);
  useBorrowedFocus(element);
  // A focused button may disappear, alone or with its row. The focus then moves to the filters.
  const focused = useRef<Element>(null);
  useEffect(() => {
    if (focused.current?.isConnected !== false) return;
    focused.current = null;
    if (document.activeElement === document.body) focusFilter(element.current);
  });
  const rememberFocus = ({ target }: FocusEvent) => {
    focused.current = target;
  };
  return (
    <div
      ref={element}
      onFocus={rememberFocus}
      role="dialog"
      aria-label={t("transferPanel.records")}
      className="transfer-popover"
      onKeyDown={closeOnEscape}
    >
      <header className="transfer-popover__header">
        <h2>{t("transferPanel.title")}</h2>
        <TransferRateControl />
        {groups.active.length > 0 && (
          <Button
            size="compact"
            tooltip={t("transferPanel.cancelAllHint")}
            disabled={batchAction !== null}
            onClick={() => void cancelAllActive()}
          >
            {t("transferPanel.cancelAll")}
          </Button>
        )}
        {failedInThisRun(groups).length > 0 && (
          <Button
            size="compact"
            tooltip={t("transferPanel.retryAllHint")}
            disabled={batchAction !== null}
            onClick={() => void retryAllFailed()}
          >
            {t("transferPanel.retryAll")}
          </Button>
        )}
        <Button size="compact" onClick={useSftpStore.getState().clearCompletedTransfers}>
          {t("transferPanel.clear")}
        </Button>
        <Button
          size="compact"
          iconOnly
          icon={<X aria-hidden="true" />}
          tooltip={t("transferPanel.close")}
          aria-label={t("transferPanel.close")}
          onClick={close}
        />
      </header>
      <SegmentedControl
        className="transfer-popover__filters"
        label={t("transferPanel.title")}
        value={filter}
        onChange={chooseFilter}
        options={FILTERS.map(({ filter, label }) => ({
          value: filter,
          label: `${t(label)} (${groups[filter].length})`,
        }))}
      />
      {groups[filter].length > 0 ? (
        <TransferList key={filter} rows={groups[filter]} />
      ) : (
        <p className="transfer-popover__empty">{t("transferPanel.empty")}</p>
      )}
    </div>
  );
}
