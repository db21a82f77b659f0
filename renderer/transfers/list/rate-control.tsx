import { ChevronDown, Turtle, X } from "lucide-react";
import { type ComponentProps, type KeyboardEvent, useRef, useState } from "react";
import { create } from "zustand";
import { focusText, useBorrowedFocus } from "../../kit/borrowed-focus.ts";
import { Button } from "../../kit/button.tsx";
import { joinClasses } from "../../kit/join-classes.ts";
import { TextInput } from "../../kit/text-input.tsx";
import { useAppStore } from "../../state/app-store.ts";
import { logFailure } from "../../state/page-log.ts";
import { useText } from "../../texts/index.ts";

const BYTES_PER_MB = 1024 * 1024;
const MAX_RATE_MB = 102_400;

/**
 * The limit in MB/s that was set here. The core saves it, and it is shown until the page's settings bring a newer one.
 */
const useTypedRate = create<{ megabytes?: number }>(() => ({}));

useAppStore.subscribe(({ settings }, before) => {
  if (settings?.sftp.transferRateLimit !== before.settings?.sftp.transferRateLimit) {
    useTypedRate.setState({ megabytes: undefined });
  }
});

/** Any text that is not a number above 0 removes the limit. */
function applyRate(text: string): void {
  const typed = Number(text);
  const megabytes = Number.isFinite(typed) && typed > 0 ? Math.min(typed, MAX_RATE_MB) : 0;
  useTypedRate.setState({ megabytes });
  window.zyravik.sftp
    .setRateLimit(Math.round(megabytes * BYTES_PER_MB))
    .catch((error) => logFailure("speed-limit", error));
}

/** The one speed limit of all transfers. */
export function TransferRateControl() {
  const t = useText();
  const savedRate = useAppStore(({ settings }) => settings?.sftp.transferRateLimit ?? 0);
  const typedRate = useTypedRate(({ megabytes }) => megabytes);
  // A small limit keeps its digits: rounded to 0 it would read as none.
  const savedMegabytes = savedRate / BYTES_PER_MB;
  const limit = typedRate ?? (Number(savedMegabytes.toFixed(2)) || Number(savedMegabytes.toPrecision(2)));
  const [draft, setDraft] = useState<string | null>(null);
  const isDiscarded = useRef(false);

  function startEditing(): void {
    isDiscarded.current = false;
    setDraft(limit ? `${limit}` : "");
  }

  /** The field applies its text when it loses the focus. */
  function leaveField(discards: boolean): void {
    isDiscarded.current = discards;
    (document.activeElement as HTMLElement | null)?.blur();
  }

  function handleKey(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    event.stopPropagation();
    leaveField(event.key === "Escape");
  }

  return (
    <div className={joinClasses("transfer-rate", limit > 0 && "is-limited")}>
      <Button
        size="compact"
        icon={<Turtle aria-hidden="true" className="transfer-rate__turtle" />}
        tooltip={t("transferPanel.rateHint")}
        aria-label={t("transferPanel.rateHint")}
        // Otherwise the field would apply its text.
        onMouseDown={(event) => event.preventDefault()}
        onClick={() => (draft === null ? startEditing() : leaveField(true))}
      >
        {draft === null && (limit > 0 ? `${limit} MB/s` : t("transferPanel.rateLabelShort"))}
        {draft === null && limit === 0 && <ChevronDown aria-hidden="true" />}
      </Button>
      {draft !== null && (
        <RateField
          value={draft}
          placeholder={t("transferPanel.ratePlaceholder")}
          aria-label={t("transferPanel.rateLabel")}
          onChange={(event) => setDraft(event.target.value)}
          onKeyDown={handleKey}
          onBlur={() => {
            if (!isDiscarded.current) applyRate(draft);
            setDraft(null);
          }}
        />
      )}
      {draft === null && limit > 0 && (
        <Button
          size="compact"
          iconOnly
          icon={<X aria-hidden="true" />}
          tooltip={t("transferPanel.rateUndo")}
          aria-label={t("transferPanel.rateUndo")}
          onClick={() => applyRate("")}
        />
      )}
    </div>
  );
}

function RateField(attributes: ComponentProps<typeof TextInput>) {
  const field = useRef<HTMLInputElement>(null);
  useBorrowedFocus(field, focusText);
  return <TextInput {...attributes} ref={field} density="compact" inputMode="decimal" />;
}
