/*
 * Draws the open menu and works it with the pointer and the keyboard. One state value names the
 * submenu shown: resting on its host sets it after a delay, a press sets it at once, and a plain
 * entry under the pointer clears it. Keys arrive through a listener on the document, which hands
 * them to `handleMenuKey`. Choosing an entry, pressing outside and leaving by key all go through
 * `close`, which takes back a preview before the menu goes; only then does the chosen action run.
 */
import { Check } from "lucide-react";
import { Fragment, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { focusEntry, useBorrowedFocus } from "../../kit/borrowed-focus.ts";
import { Button } from "../../kit/button.tsx";
import { joinClasses } from "../../kit/join-classes.ts";
import { useText } from "../../texts/index.ts";
import type { PlainTextKey } from "../../texts/keys.ts";
import { type MenuEntry, mainMenu, type SubmenuEntry } from "./entries.ts";
import { handleMenuKey } from "./keys.ts";
import type { Preview } from "./preview.ts";

const SUBMENU_DELAY_MS = 150;

/** The open menu. It is built again each time it opens, so that its entries are up to date. */
export function AppMenu({ width, onClose }: { width: number; onClose(): void }) {
  const t = useText();
  // React calls the function on the first render only, so the marks stay as they were at opening
  // even while a preview changes the store.
  const [groups] = useState(mainMenu);
  const [submenu, setSubmenu] = useState<PlainTextKey | null>(null);
  const submenuTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const menu = useRef<HTMLDivElement>(null);
  const previews = usePreviews();

  // The preview goes first, so that an action starts from the real state. One that toggles a pane
  // would otherwise find it already flipped.
  const close = () => {
    previews.undo();
    // Closes in this step, so that the focus is back where it was before an entry opens a dialog or Tab moves it.
    flushSync(onClose);
  };
  useBorrowedFocus(menu, (shown) => focusEntry(shown.querySelector('[role="menuitem"]')), close);

  const run = (entry: MenuEntry) => {
    close();
    void entry.run();
  };
  // Dropping the timer keeps a submenu that the pointer touched a moment ago from replacing this
  // choice.
  const showSubmenu = (shown: PlainTextKey | null) => {
    clearTimeout(submenuTimer.current);
    setSubmenu(shown);
  };
  // The delay lets the pointer cross a neighbouring host without switching submenus. Each host
  // entered starts the wait anew, while a preview ends at once.
  const showSubmenuSoon = (shown: PlainTextKey) => {
    previews.undo();
    clearTimeout(submenuTimer.current);
    submenuTimer.current = setTimeout(setSubmenu, SUBMENU_DELAY_MS, shown);
  };
  useEffect(() => () => clearTimeout(submenuTimer.current), []);

  // Without a dependency list this runs after every render, so the listener always calls the
  // current `close` and `onClose`.
  useEffect(() => {
    const handleKey = (event: KeyboardEvent) => {
      if (!menu.current) return;
      handleMenuKey(event, menu.current, {
        showSubmenu: (text) => showSubmenu(text as PlainTextKey | null),
        close,
      });
    };
    document.addEventListener("keydown", handleKey);
    return () => document.removeEventListener("keydown", handleKey);
  });

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: Escape does the same for the keyboard */}
      <div
        className="app-menu__cover"
        onMouseDown={(event) => {
          // Keeps the press from moving the focus, which closing the menu puts back.
          event.preventDefault();
          event.stopPropagation();
          close();
        }}
      />
      <div
        ref={menu}
        role="menu"
        aria-label={t("appMenu.trigger")}
        className="app-menu__panel"
        style={{ minWidth: width }}
      >
        {groups.map((group, index) => (
          <Fragment key={group[0]?.text}>
            {index > 0 && <hr className="app-menu__divider" />}
            {group.map((entry) =>
              "submenu" in entry ? (
                <SubmenuHost
                  key={entry.text}
                  entry={entry}
                  isShown={submenu === entry.text}
                  onPointerEnter={() => showSubmenuSoon(entry.text)}
                  onPress={(isByKey) => showSubmenu(isByKey && submenu === entry.text ? null : entry.text)}
                  onPreview={previews.show}
                  onLeave={previews.undo}
                  onRun={run}
                />
              ) : (
                <Entry
                  key={entry.text}
                  entry={entry}
                  onPointerEnter={() => {
                    previews.undo();
                    showSubmenu(null);
                  }}
                  onRun={run}
                />
              ),
            )}
          </Fragment>
        ))}
      </div>
    </>
  );
}

interface SubmenuHostProps {
  entry: SubmenuEntry;
  isShown: boolean;
  onPointerEnter(): void;
  /** A click does not close the submenu, which the pointer may have opened only a moment before; a key does. */
  onPress(isByKey: boolean): void;
  onPreview(preview: Preview): void;
  /**
   * Ends the preview when the pointer leaves the submenu; the submenu itself stays open.
   */
  onLeave(): void;
  onRun(entry: MenuEntry): void;
}

/**
 * The submenu lies inside the host, so moving from the entry into it doesn't enter the host again
 * or restart the delay. A click made by a key has a `detail` of 0, which tells it from a
 * pointer's. `handleMenuKey` finds the way in and back out by `data-submenu`. An item without a
 * preview leaves the one shown in place.
 */
function SubmenuHost({ entry, isShown, onPointerEnter, onPress, onPreview, onLeave, onRun }: SubmenuHostProps) {
  const t = useText();
  return (
    <div role="none" className="app-menu__host" onPointerEnter={onPointerEnter}>
      <Button
        unstyled
        role="menuitem"
        aria-haspopup="menu"
        aria-expanded={isShown}
        data-submenu={entry.text}
        className={joinClasses("app-menu__entry", isShown && "is-open")}
        onClick={(event) => onPress(event.detail === 0)}
      >
        {t(entry.text)}
        <span className="app-menu__hint" aria-hidden="true">
          ›
        </span>
      </Button>
      {isShown && (
        <div role="menu" aria-label={t(entry.text)} className="app-menu__panel" onPointerLeave={onLeave}>
          {entry.submenu.map((group, index) => (
            <Fragment key={group[0]?.text}>
              {index > 0 && <hr className="app-menu__divider" />}
              {group.map((item) => (
                <Entry
                  key={item.text}
                  entry={item}
                  onPointerEnter={() => item.preview && onPreview(item.preview)}
                  onRun={onRun}
                />
              ))}
            </Fragment>
          ))}
        </div>
      )}
    </div>
  );
}

interface EntryProps {
  entry: MenuEntry;
  onPointerEnter(): void;
  onRun(entry: MenuEntry): void;
}

/**
 * An `isOn` of false differs from none at all: it makes the entry a checkbox with a hidden check,
 * which still takes up its room and keeps the texts aligned.
 */
function Entry({ entry, onPointerEnter, onRun }: EntryProps) {
  const t = useText();
  return (
    <Button
      unstyled
      role={entry.isOn === undefined ? "menuitem" : "menuitemcheckbox"}
      aria-checked={entry.isOn}
      className={joinClasses("app-menu__entry", entry.isDanger && "is-danger")}
      onPointerEnter={onPointerEnter}
      onClick={() => onRun(entry)}
    >
      {entry.isOn !== undefined && (
        <Check aria-hidden="true" className="app-menu__check" visibility={entry.isOn ? "visible" : "hidden"} />
      )}
      {t(entry.text)}
      {entry.hint && <kbd className="app-menu__hint">{entry.hint}</kbd>}
    </Button>
  );
}

/** At most one preview is shown at a time. It is undone before the next one, and when the menu closes. */
function usePreviews() {
  // Kept in state so that both functions stay the same across renders. `revert` is a plain
  // variable, as nothing drawn here depends on it.
  const [previews] = useState(() => {
    let revert: (() => void) | undefined;
    const undo = () => {
      revert?.();
      // Makes a second call harmless: `close` undoes the preview, and unmounting then calls this
      // again.
      revert = undefined;
    };
    const show = (preview: Preview) => {
      // Must come before the next preview reads the store. A pane's preview remembers all three
      // panes, and would otherwise remember the previous preview's flip and restore it.
      undo();
      revert = preview();
    };
    return { show, undo };
  });
  useEffect(() => previews.undo, [previews]);
  return previews;
}
