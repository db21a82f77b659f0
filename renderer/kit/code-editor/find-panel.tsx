import {
  closeSearchPanel,
  findNext,
  findPrevious,
  getSearchQuery,
  replaceAll,
  replaceNext,
  SearchQuery,
  setSearchQuery,
} from "@codemirror/search";
import { type Command, runScopeHandlers } from "@codemirror/view";
import { ArrowDown, ArrowUp, CaseSensitive, Regex, WholeWord, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useText } from "../../texts/index.ts";
import { Button } from "../button.tsx";
import { useImeCompositionGuard } from "../composition.ts";
import { TextInput } from "../text-input.tsx";
import type { FindRequest } from "./find.ts";

const OPTIONS = [
  { option: "caseSensitive", Icon: CaseSensitive, label: "findBar.caseSensitive" },
  { option: "wholeWord", Icon: WholeWord, label: "sftp.matchWholeWord" },
  { option: "regexp", Icon: Regex, label: "sftp.regex" },
] as const;

const MOVES = [
  { command: findPrevious, Icon: ArrowUp, tooltip: "findBar.previous", label: "findBar.previousShort" },
  { command: findNext, Icon: ArrowDown, tooltip: "findBar.next", label: "findBar.nextShort" },
] as const;

export function FindPanel({ request, readOnly }: { request: FindRequest; readOnly: boolean }) {
  const t = useText();
  const { view, withReplace } = request;
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState(() => getSearchQuery(view.state));
  const [hasNoResult, setHasNoResult] = useState(false);
  const { isComposing, ...composition } = useImeCompositionGuard();

  useEffect(() => {
    const opened = getSearchQuery(request.view.state);
    setQuery(opened);
    if (!field.current) return;
    field.current.value = opened.search;
    field.current.focus();
    field.current.select();
  }, [request]);

  function change(changes: Partial<ConstructorParameters<typeof SearchQuery>[0]>): void {
    const changed = new SearchQuery({ ...query, ...changes });
    setQuery(changed);
    setHasNoResult(false);
    view.dispatch({ effects: setSearchQuery.of(changed) });
  }

  const run = (command: Command) => query.valid && setHasNoResult(!command(view));

  const onEnter = (command: Command, withShift: Command) => (event: KeyboardEvent) => {
    if (event.key !== "Enter" || isComposing(event)) return;
    event.preventDefault();
    run(event.shiftKey ? withShift : command);
  };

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
        onKeyDown={onEnter(findNext, findPrevious)}
      />
      {withReplace && (
        <TextInput
          {...textField}
          value={query.replace}
          disabled={readOnly}
          placeholder={t("sftp.replace")}
          aria-label={t("sftp.replace")}
          onChange={(event) => change({ replace: event.target.value })}
          onKeyDown={onEnter(replaceNext, replaceNext)}
        />
      )}
      {OPTIONS.map(({ option, Icon, label }) => (
        <Button
          key={option}
          size="compact"
          iconOnly
          icon={<Icon />}
          variant={query[option] ? "primary" : "ghost"}
          tooltip={t(label)}
          aria-label={t(label)}
          aria-pressed={query[option]}
          onClick={() => change({ [option]: !query[option] })}
        />
      ))}
      {MOVES.map(({ command, Icon, tooltip, label }) => (
        <Button
          key={label}
          size="compact"
          iconOnly
          icon={<Icon />}
          tooltip={t(tooltip)}
          aria-label={t(label)}
          disabled={!query.valid}
          onClick={() => run(command)}
        />
      ))}
      {withReplace && (
        <>
          <Button size="compact" disabled={readOnly || !query.valid} onClick={() => run(replaceNext)}>
            {t("sftp.replace")}
          </Button>
          <Button size="compact" disabled={readOnly || !query.valid} onClick={() => run(replaceAll)}>
            {t("editor.replaceAll")}
          </Button>
        </>
      )}
      <output>{hasNoResult && t("findBar.noResult")}</output>
      <Button
        size="compact"
        iconOnly
        icon={<X />}
        tooltip={t("findBar.close")}
        aria-label={t("findBar.closeShort")}
        onClick={() => closeSearchPanel(view)}
      />
    </search>
  );
}
