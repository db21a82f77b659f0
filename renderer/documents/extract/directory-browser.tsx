import { ArrowUp, Folder } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { placeInColumn } from "../../kit/arrow-keys.ts";
import { Button } from "../../kit/button.tsx";
import { PanelProgress } from "../../kit/progress.tsx";
import { getParentPath } from "../../remote-fs/paths.ts";
import { readWholeListing } from "../../remote-fs/read-listing.ts";
import { isDirectory } from "../../remote-fs/tree-store.ts";
import { logFailure } from "../../state/page-log.ts";
import { useText } from "../../texts/index.ts";

type Directories = readonly RemoteFileEntry[];

interface DirectoryBrowserProps {
  sessionId: string;
  /** Subdirectories by path; the browser adds what it lists. */
  cache: Map<string, Directories>;
  onSelect(path: string): void;
}

/** Chooses a remote directory, starting at the root. */
export function DirectoryBrowser({ sessionId, cache, onSelect }: DirectoryBrowserProps) {
  const t = useText();
  const [path, setPath] = useState("/");
  const directories = useSubdirectories(sessionId, path, cache);
  const list = useRef<HTMLDivElement>(null);

  function enter(directory: string): void {
    // The row that has the focus is about to go.
    list.current?.focus();
    setPath(directory);
  }

  function moveByKey(event: KeyboardEvent<HTMLElement>): void {
    const rows = [...event.currentTarget.querySelectorAll("button")];
    const focused = rows.indexOf(event.target as HTMLButtonElement);
    const place = placeInColumn(event.key, focused < 0 ? rows.length - 1 : focused, rows.length);
    if (place === undefined) return;
    event.preventDefault();
    rows[place]?.focus();
  }

  return (
    <div className="directory-browser">
      <div className="directory-browser__toolbar">
        <Button
          size="compact"
          iconOnly
          icon={<ArrowUp />}
          tooltip={t("extract.parentDir")}
          aria-label={t("extract.parentDir")}
          onClick={() => setPath(getParentPath(path))}
        />
        <code title={path}>{path}</code>
        <Button size="compact" variant="primary" onClick={() => onSelect(path)}>
          {t("extract.selectDir")}
        </Button>
      </div>
      <div
        ref={list}
        className="directory-browser__list"
        role="toolbar"
        aria-orientation="vertical"
        aria-label={path}
        tabIndex={-1}
        onKeyDown={moveByKey}
      >
        {!directories && <PanelProgress />}
        {directories?.length === 0 && <p>{t("extract.noSubdirs")}</p>}
        {directories
          ?.toSorted((one, other) => one.name.localeCompare(other.name))
          .map(({ path, name }, index) => (
            <button key={path} type="button" tabIndex={index === 0 ? 0 : -1} onClick={() => enter(path)}>
              <Folder aria-hidden="true" />
              <span data-tooltip-overflow>{name}</span>
            </button>
          ))}
      </div>
    </div>
  );
}

/** Undefined while the listing is under way. A directory that can't be listed has none, and is not cached. */
function useSubdirectories(sessionId: string, path: string, cache: Map<string, Directories>): Directories | undefined {
  const [listed, setListed] = useState<{ path: string; directories: Directories }>();
  useEffect(() => {
    if (cache.has(path)) return;
    let isCurrent = true;
    readWholeListing(sessionId, path).then(
      (entries) => {
        if (!isCurrent) return;
        const directories = entries.filter(isDirectory);
        cache.set(path, directories);
        setListed({ path, directories });
      },
      (error) => {
        logFailure("extract", error);
        if (isCurrent) setListed({ path, directories: [] });
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [sessionId, path, cache]);
  return cache.get(path) ?? (listed?.path === path ? listed.directories : undefined);
}
