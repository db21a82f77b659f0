import type { KeyboardEvent, ReactNode, SyntheticEvent } from "react";
import { joinClasses } from "../../kit/join-classes.ts";
import type { DialogId } from "../../state/dialogs.ts";
import { openDialog } from "../../state/open-dialog.ts";
import { useText } from "../../texts/index.ts";
import type { MonitorEmptyState } from "../panel-state.ts";

interface CardProps {
  dialog: DialogId;
  label: string;
  tooltip: string;
  className: string;
  children: ReactNode;
}

/** A part of the panel that opens its dialog on a double-click, or on Enter or Space. */
export function Card({ dialog, label, tooltip, className, children }: CardProps) {
  const openByKey = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    openDialog(dialog);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: it holds buttons of its own, which a button element may not
    <div
      role="button"
      tabIndex={0}
      className={joinClasses("monitor-card", className)}
      aria-label={label}
      data-tooltip={tooltip}
      onDoubleClick={() => openDialog(dialog)}
      onKeyDown={openByKey}
    >
      {children}
    </div>
  );
}

/** Keeps the double-click on a control in a card from opening the card's dialog. */
export const keepFromCard = (event: SyntheticEvent): void => event.stopPropagation();

/** Says why there are no figures. */
export function EmptyText({ state }: { state: MonitorEmptyState }) {
  const t = useText();
  return (
    <span className={joinClasses("monitor-empty", state === "failed" && "is-failed")}>
      {state ? t(`monitor.emptyState.${state}`) : "-"}
    </span>
  );
}
