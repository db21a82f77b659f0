/*
 * Draws the controls of the find panel for one editor view. The query lives twice: in React state,
 * which the fields show, and in the editor's search state, which the commands read. `change`
 * writes both, so they stay in step. Buttons and Enter go through `run`, which hands a command to
 * `runSearch` and keeps its result for the message. Other keys bubble up to `handleKey`, which
 * offers them to the editor's own bindings.
 */
import { closeSearchPanel, getSearchQuery, SearchQuery, setSearchQuery } from "@codemirror/search";
import { runScopeHandlers } from "@codemirror/view";
import { CaseSensitive, Regex, WholeWord } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useText } from "../../texts/index.ts";
import { Button } from "../button.tsx";
import { useImeCompositionGuard } from "../composition.ts";
import { FindButton, FindOption } from "../find-buttons.tsx";
import { TextInput } from "../text-input.tsx";
import type { FindRequest } from "./find.ts";
import type { SearchCommand } from "./search-worker.ts";
import { runSearch, type SearchResult } from "./text-search.ts";

/**
 * Each `option` is also a field name of `SearchQuery`, so it serves both to read the current
 * setting and to name the change.
 */
const OPTIONS = [
  { option: "caseSensitive", icon: CaseSensitive, label: "findBar.caseSensitive" },
  { option: "wholeWord", icon: WholeWord, label: "sftp.matchWholeWord" },
  { option: "regexp", icon: Regex, label: "sftp.regex" },
] as const;

export function FindPanel({ request, readOnly }: { request: FindRequest; readOnly: boolean }) {
  const t = useText();
  const { view, withReplace } = request;
  const field = useRef<HTMLInputElement>(null);
  // This reads the editor's query at the first render only; later requests are taken over by the
  // effect below.
  const [query, setQuery] = useState(() => getSearchQuery(view.state));
  const [result, setResult] = useState<SearchResult>("done");
  const { isComposing, ...composition } = useImeCompositionGuard();

  // A new request object runs this again even if the panel stayed open. The text is written
  // straight into the field because the state set here arrives with the next render, and `select`
  // has to cover the new text.
  useEffect(() => {
    const opened = getSearchQuery(request.view.state);
    setQuery(opened);
    if (!field.current) return;
    field.current.value = opened.search;
    field.current.focus();
    field.current.select();
  }, [request]);

  // Building a new `SearchQuery` works out `valid` afresh: "(" is valid as plain words but not
  // once `regexp` is on.
  function change(changes: Partial<ConstructorParameters<typeof SearchQuery>[0]>): void {
    const changed = new SearchQuery({ ...query, ...changes });
    setQuery(changed);
    // "done" shows no message, so one about the earlier query goes away.
    setResult("done");
    view.dispatch({ effects: setSearchQuery.of(changed) });
  }

  // Enter gets here even while the buttons are disabled, so validity is checked again. An empty
  // query is invalid too.
  const run = (command: SearchCommand) => void (query.valid && runSearch(view, command).then(setResult));

  // An Enter that belongs to an input method's composition must not start a search. The replace
  // field passes the same command twice, so Shift makes no difference there.
  const onEnter = (command: SearchCommand, withShift: SearchCommand) => (event: KeyboardEvent) => {
    if (event.key !== "Enter" || isComposing(event)) return;
    event.preventDefault();
    run(event.shiftKey ? withShift : command);
  };

  // Focus is in the panel, outside the editor's content, so its bindings have to be run by hand. A
  // handled key is kept from the browser, which might open its own search for Ctrl+F.
  function handleKey(event: KeyboardEvent): void {
    if (!isComposing(event) && runScopeHandlers(view, event.nativeEvent, "search-panel")) event.preventDefault();
  }

  const textField = { density: "compact", spellCheck: false, autoComplete: "off", ...composition } as const;
  return (
    <search className="code-editor__find" aria-keyshortcuts="Control+F Control+H Escape" onKeyDown={handleKey}>
      <TextInput
        {...textField}
        ref={field}
        value={query.search}
        invalid={query.search !== "" && !query.valid}
        placeholder={t("sftp.find")}
        aria-label={t("sftp.find")}
        onChange={(event) => change({ search: event.target.value })}
        onKeyDown={onEnter("findNext", "findPrevious")}
      />
      {withReplace && (
        <TextInput
          {...textField}
          value={query.replace}
          disabled={readOnly}
          placeholder={t("sftp.replace")}
          aria-label={t("sftp.replace")}
          onChange={(event) => change({ replace: event.target.value })}
          onKeyDown={onEnter("replaceNext", "replaceNext")}
        />
      )}
      {OPTIONS.map(({ option, icon, label }) => (
        <FindOption
          key={option}
          icon={icon}
          label={t(label)}
          isOn={query[option]}
          onSet={(isOn) => change({ [option]: isOn })}
        />
      ))}
      <FindButton action="previous" disabled={!query.valid} onClick={() => run("findPrevious")} />
      <FindButton action="next" disabled={!query.valid} onClick={() => run("findNext")} />
      {withReplace && (
        <>
          <Button size="compact" disabled={readOnly || !query.valid} onClick={() => run("replaceNext")}>
            {t("sftp.replace")}
          </Button>
          <Button size="compact" disabled={readOnly || !query.valid} onClick={() => run("replaceAll")}>
            {t("editor.replaceAll")}
          </Button>
        </>
      )}
      <output>
        {result === "nothing" && t("findBar.noResult")}
        {result === "too-long" && t("editor.searchTooLong")}
      </output>
      <FindButton action="close" onClick={() => closeSearchPanel(view)} />
    </search>
  );
}
