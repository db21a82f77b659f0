import { CircleAlert } from "lucide-react";
import { type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { placeAfterKey } from "../arrow-keys.ts";
import { joinClasses } from "../join-classes.ts";

export interface DialogSection<Key extends string = string> {
  key: Key;
  label: string;
  /** Something in the section needs to be put right. */
  invalid?: boolean;
}

interface DialogSectionNavProps<Key extends string> {
  items: readonly DialogSection<Key>[];
  activeKey: Key;
  /** Begins the ids of the tabs ("prefix-tab-key") and of the panels that they show ("prefix-panel-key"). */
  idPrefix: string;
  label: string;
  onChange(key: Key): void;
  /** The id of a panel that all sections share. */
  panelId?: string;
}

/** The sections of a large dialog, for the place beside its body. */
export function DialogSectionNav<Key extends string>(props: DialogSectionNavProps<Key>) {
  const { items, activeKey, idPrefix, label, onChange, panelId } = props;
  // With none of them shown, the keyboard still finds the list.
  const tabStop = items.find(({ key }) => key === activeKey) ?? items[0];
  const nav = useRef<HTMLElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the sections share one body, and each begins at its top
  useLayoutEffect(() => {
    nav.current?.parentElement?.querySelector(".ui-dialog-shell__body")?.scrollTo(0, 0);
  }, [activeKey]);

  const moveByKey = (event: KeyboardEvent<HTMLElement>) => {
    const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
    const place = placeAfterKey(event.key, tabs.indexOf(document.activeElement as HTMLElement), tabs.length);
    const item = place === undefined ? undefined : items[place];
    if (place === undefined || !item) return;
    event.preventDefault();
    tabs[place]?.focus();
    onChange(item.key);
  };

  return (
    <nav ref={nav} aria-label={label}>
      <div role="tablist" aria-label={label} aria-orientation="vertical" onKeyDown={moveByKey}>
        {items.map((item) => (
          <button
            key={item.key}
            id={`${idPrefix}-tab-${item.key}`}
            type="button"
            role="tab"
            aria-selected={item.key === activeKey}
            aria-controls={panelId ?? `${idPrefix}-panel-${item.key}`}
            aria-invalid={item.invalid || undefined}
            tabIndex={item === tabStop ? 0 : -1}
            className={joinClasses(
              "dialog-section-nav-item",
              item.key === activeKey && "is-selected",
              item.invalid && "is-invalid",
            )}
            data-dialog-initial-focus={item.key === activeKey || undefined}
            onClick={() => onChange(item.key)}
          >
            {item.label}
            {item.invalid && <CircleAlert aria-hidden="true" />}
          </button>
        ))}
      </div>
    </nav>
  );
}
