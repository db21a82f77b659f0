/*
 * Turns a path into a row of buttons, one per directory from the root down. Segments at the front
 * that are not drawn or do not fit go into a menu behind a left arrow; each remaining segment has
 * an arrow that loads its subdirectories and lists them. Both menus share one state and one
 * component, so opening one replaces the other, and a choice in either ends in `selectDir`.
 */
import { ChevronLeft, ChevronRight } from "lucide-react";
import { type UIEvent, useMemo, useRef, useState } from "react";
import { Button } from "../../kit/button.tsx";
import { ContextMenuItem } from "../../kit/context-menu.tsx";
import { joinClasses } from "../../kit/join-classes.ts";
import { WorkbenchIconButton } from "../../kit/workbench-controls.tsx";
import { SystemFileIcon } from "../../remote-fs/file-icon.tsx";
import { ensureTreeEntry } from "../../remote-fs/load-directory.ts";
import { selectDir } from "../../remote-fs/navigation.ts";
import { pathComponents, posixJoin } from "../../remote-fs/paths.ts";
import { getTree } from "../../remote-fs/tree-store.ts";
import { useText } from "../../texts/index.ts";
import { Dropdown, type Position, positionBelow } from "./dropdown.tsx";
import { useFolding } from "./use-folding.ts";

interface Place {
  name: string;
  path: string;
}

/**
 * With `showsPaths` each item has its whole path as tooltip, which tells folded segments of the
 * same name apart. Without it the tooltip is left to names that overflow.
 */
interface OpenDropdown {
  label: string;
  places: readonly Place[];
  position: Position;
  showsPaths?: boolean;
}

/** More than fit into any window. A path may have thousands, and each of them is drawn with its own whole path. */
const MAX_DRAWN_SEGMENTS = 100;

/** The way from the root to a directory. Each arrow offers the subdirectories of the segment before it. */
export function Breadcrumb({ sessionId, path }: { sessionId: string; path: string }) {
  const t = useText();
  const track = useRef<HTMLDivElement>(null);
  const [dropdown, setDropdown] = useState<OpenDropdown | null>(null);
  const segments = useMemo(() => {
    const names = pathComponents(path);
    // Each segment's path joins the names up to and including its own: for `var` and `log`, the
    // second joins both.
    const below = names.map((name, index) => ({ name, path: posixJoin(...names.slice(0, index + 1)) }));
    return [{ name: t("sftp.rootDirectory"), path: "/" }, ...below];
  }, [path, t]);
  // With 130 segments this is 30: the first 30 are reachable only through the fold menu. Up to 100
  // segments it is 0.
  const firstDrawn = Math.max(0, segments.length - MAX_DRAWN_SEGMENTS);
  // Memoized so that a render that only opens or closes a dropdown hands `useFolding` the same
  // array.
  const drawn = useMemo(() => segments.slice(firstDrawn), [segments, firstDrawn]);
  // An index into `segments`, while `useFolding` counts within `drawn`. With 30 undrawn segments
  // and 5 folded ones it is 35, and the fold menu lists the first 35.
  const foldedFrom = firstDrawn + useFolding(track, drawn);

  // Takes a measured position, not the event, because `currentTarget` is no longer set after the
  // wait.
  const handleBreadcrumbArrow = async (directory: string, position: Position) => {
    await ensureTreeEntry(sessionId, directory);
    // Read only after the wait, since the load is what fills the cache. A directory without an
    // entry gives an empty list, for which the dropdown shows a note.
    const places = getTree(sessionId).dirTreeCache.get(directory) ?? [];
    setDropdown({ label: t("sftp.viewSubdirsOf", { path: directory }), places, position });
  };
  const handleFoldArrow = (position: Position) =>
    setDropdown({ label: t("sftp.foldedSegments"), places: segments.slice(0, foldedFrom), position, showsPaths: true });

  return (
    <>
      <div ref={track} className="breadcrumb">
        {foldedFrom > 0 && (
          <WorkbenchIconButton
            icon={<ChevronLeft />}
            tooltip={t("sftp.foldedSegments")}
            aria-haspopup="menu"
            onClick={(event) => handleFoldArrow(positionBelow(event.currentTarget))}
          />
        )}
        {drawn.map(({ name, path }, index) => (
          <div
            key={path}
            className={joinClasses("breadcrumb__segment", firstDrawn + index < foldedFrom && "is-folded")}
          >
            <Button
              size="compact"
              className="breadcrumb__name"
              data-tooltip={t("sftp.clickToJumpTo", { path })}
              aria-label={path === "/" ? t("sftp.goRoot") : t("sftp.jumpTo", { path })}
              onClick={() => selectDir(path)}
            >
              <span className="file-toolbar__text">{name}</span>
            </Button>
            <WorkbenchIconButton
              icon={<ChevronRight />}
              className="file-toolbar__arrow"
              data-tooltip={t("sftp.subdirsTooltip")}
              aria-label={t("sftp.viewSubdirsOf", { path })}
              aria-haspopup="menu"
              onClick={(event) => handleBreadcrumbArrow(path, positionBelow(event.currentTarget))}
            />
          </div>
        ))}
      </div>
      {dropdown && <PlacesDropdown key={dropdown.label} {...dropdown} onClose={() => setDropdown(null)} />}
    </>
  );
}

/** Thousands of subdirectories at once would freeze the window, so more are drawn as the end comes near. */
const PLACES_PER_STEP = 200;

function PlacesDropdown({ places, showsPaths, ...dropdown }: OpenDropdown & { onClose(): void }) {
  const t = useText();
  // Starts over for each directory, because the label, which contains the path, is the key of this
  // component.
  const [drawnCount, setDrawnCount] = useState(PLACES_PER_STEP);
  const drawMore = ({ currentTarget: { scrollTop, clientHeight, scrollHeight } }: UIEvent<HTMLElement>) => {
    // True once less than one visible height remains below. At a height of 300 in 6000, that is
    // past a `scrollTop` of 5400. The count may exceed the number of places, as `slice` stops at
    // the end.
    if (scrollTop + 2 * clientHeight > scrollHeight) setDrawnCount(drawnCount + PLACES_PER_STEP);
  };
  // Closes the menu first, so that it does not stay open while the directory loads.
  const go = (path: string) => {
    dropdown.onClose();
    void selectDir(path);
  };
  return (
    <Dropdown {...dropdown} closesOnTab onScroll={drawMore}>
      {places.length === 0 && <p className="file-dropdown__note">{t("sftp.subdirs")}</p>}
      {places.slice(0, drawnCount).map(({ name, path }) => (
        <ContextMenuItem key={path} data-tooltip={showsPaths ? path : undefined} onClick={() => go(path)}>
          <SystemFileIcon isDirectory />
          <span className="file-toolbar__text" data-tooltip-overflow={!showsPaths || undefined}>
            {name}
          </span>
        </ContextMenuItem>
      ))}
    </Dropdown>
  );
}
