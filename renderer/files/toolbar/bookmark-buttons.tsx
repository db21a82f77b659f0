/*
 * Draws a toggle that marks the current directory and an arrow that opens the list of marked ones.
 * What is marked is read from the store by connection; changes go through `persistBookmark`, which
 * queues them and reports its own failures, so no handler here waits for it or catches anything.
 */
import { Bookmark, BookmarkCheck, ChevronRight, X } from "lucide-react";
import { useState } from "react";
import { Button } from "../../kit/button.tsx";
import { ContextMenuItem } from "../../kit/context-menu.tsx";
import { WorkbenchIconButton } from "../../kit/workbench-controls.tsx";
import { selectDir } from "../../remote-fs/navigation.ts";
import { NONE } from "../../state/remote-files.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { useText } from "../../texts/index.ts";
import { persistBookmark } from "./bookmarks.ts";
import { Dropdown, type Position, positionBelow } from "./dropdown.tsx";

/** Marks the current directory, and lists the marked ones. All sessions of a connection share them. */
export function BookmarkButtons({ connectionId, path }: { connectionId: string; path: string }) {
  const t = useText();
  // The fallback is the shared `NONE`, since a new array literal would look like a change each
  // time the selector runs.
  const bookmarks: readonly string[] = useSftpStore((state) => state.bookmarks.get(connectionId) ?? NONE);
  // The position doubles as the open state: null means closed.
  const [listPosition, setListPosition] = useState<Position | null>(null);
  // Also keeps the arrow enabled when the last bookmark is removed from the open list, so that the
  // arrow can still close it.
  const isOpen = listPosition !== null;
  // Compares whole strings, so another spelling of the same directory does not count as marked.
  const isMarked = bookmarks.includes(path);
  const close = () => setListPosition(null);
  const go = (bookmark: string) => {
    close();
    void selectDir(bookmark);
  };

  return (
    <div className="file-bookmarks">
      <Button
        iconOnly
        icon={isMarked ? <BookmarkCheck /> : <Bookmark />}
        tooltip={t("sftp.bookmark")}
        selected={isOpen}
        aria-pressed={isMarked}
        onClick={(event) => {
          event.stopPropagation(); // an open list stays, and shows the change
          // Asks for a definite state, not for a flip. Two quick clicks in the same render both
          // request the same one, and the second adds no duplicate.
          void persistBookmark(connectionId, path, !isMarked);
        }}
      />
      <Button
        iconOnly
        icon={<ChevronRight />}
        className="file-toolbar__arrow"
        tooltip={t("sftp.bookmarkList")}
        selected={isOpen}
        disabled={!isOpen && bookmarks.length === 0}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={({ currentTarget }) =>
          setListPosition(isOpen ? null : positionBelow(currentTarget.closest(".file-bookmarks") ?? currentTarget))
        }
      />
      {listPosition && (
        <Dropdown position={listPosition} label={t("sftp.bookmark")} onClose={close}>
          {bookmarks.length === 0 && <p className="file-dropdown__note">{t("sftp.noBookmarks")}</p>}
          {bookmarks.map((bookmark) => (
            <div key={bookmark} className="file-bookmarks__row">
              <ContextMenuItem data-tooltip={bookmark} onClick={() => go(bookmark)}>
                <span className="file-toolbar__text">{bookmark}</span>
              </ContextMenuItem>
              <WorkbenchIconButton
                icon={<X />}
                tooltip={t("sftp.removeBookmark")}
                aria-label={t("sftp.removeBookmarkOf", { path: bookmark })}
                onClick={() => persistBookmark(connectionId, bookmark, false)}
              />
            </div>
          ))}
        </Dropdown>
      )}
    </div>
  );
}
