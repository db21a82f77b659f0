/*
 * Draws the search box of the file toolbar on top of the shared search store. Typing writes
 * searchQuery there, and searchLoading decides what Escape and the last button do: stop the
 * running search, or else clear the query and start a search. The component keeps no copy of
 * either value, so a change made to the store elsewhere shows up here too.
 */
import { Search, X } from "lucide-react";
import { type KeyboardEvent, useRef } from "react";
import { useImeCompositionGuard } from "../../kit/composition.ts";
import { LoadingSpinner } from "../../kit/progress.tsx";
import { WorkbenchIconButton } from "../../kit/workbench-controls.tsx";
import { useText } from "../../texts/index.ts";
import { clearSearch, handleSearch, stopSearch, useSearchStore } from "../search.ts";

export function SearchField() {
  const t = useText();
  const input = useRef<HTMLInputElement>(null);
  const { searchQuery, searchLoading } = useSearchStore();
  const { isComposing, ...composition } = useImeCompositionGuard();

  const handleKey = (event: KeyboardEvent) => {
    // An Enter or Escape that belongs to an unfinished input method composition must neither start
    // a search nor clear the text.
    if (isComposing(event)) return;
    if (event.key === "Enter") void handleSearch();
    else if (event.key === "Escape") (searchLoading ? stopSearch : clearSearch)();
  };
  const clear = () => {
    clearSearch();
    // The clear button is drawn only while there is a query, so the focus goes to the input, which
    // stays.
    input.current?.focus();
  };

  return (
    <div className="file-toolbar__box file-search">
      <input
        {...composition}
        ref={input}
        className="file-toolbar__input"
        value={searchQuery}
        placeholder={t("sftp.searchFiles")}
        aria-label={t("sftp.searchFiles")}
        spellCheck={false}
        onChange={(event) => useSearchStore.setState({ searchQuery: event.target.value })}
        onKeyDown={handleKey}
      />
      {searchQuery && !searchLoading && (
        <WorkbenchIconButton icon={<X />} tooltip={t("sftp.clearSearch")} onClick={clear} />
      )}
      {searchLoading && <LoadingSpinner size={14} />}
      <WorkbenchIconButton
        icon={searchLoading ? <X /> : <Search />}
        tooltip={t(searchLoading ? "sftp.stopSearch" : "sftp.searchTooltip")}
        onClick={searchLoading ? stopSearch : handleSearch}
      />
    </div>
  );
}
