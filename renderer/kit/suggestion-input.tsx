/*
 * Joins a text input to the select's menu, while the caller keeps the text itself. The texts on
 * offer are the only record of whether the list is open: typing, a click or ArrowDown fills them,
 * and choosing, Enter, Tab or the menu's own closing empties them. Each change of the list also
 * sets which option, if any, it starts at.
 */
import { type ComponentProps, type KeyboardEvent, useId, useRef, useState } from "react";
import { joinClasses } from "./join-classes.ts";
import { SelectMenu, type SelectPlace } from "./select/select-menu.tsx";
import { TextInput } from "./text-input.tsx";

interface SuggestionInputProps extends Omit<ComponentProps<typeof TextInput>, "value" | "onChange"> {
  value: string;
  onChange(value: string): void;
  suggestions: readonly string[];
}

/**
 * A text field with earlier texts in a list below it: those that contain what has been typed, or all of them after a
 * click on the field.
 */
export function SuggestionInput({ value, onChange, suggestions, className, ...attributes }: SuggestionInputProps) {
  const root = useRef<HTMLSpanElement>(null);
  const field = useRef<HTMLInputElement>(null);
  const [offered, setOffered] = useState<readonly string[]>([]);
  const [place, setPlace] = useState<SelectPlace | null>(null);
  const menuId = useId();
  // With no separate flag, a filter that finds nothing closes the list by itself.
  const isOpen = offered.length > 0 && !attributes.readOnly;

  const offer = (texts: readonly string[], focused?: string) => {
    setOffered(texts);
    setPlace(focused === undefined ? null : { value: focused });
  };
  const close = () => offer([]);
  const type = (text: string) => {
    onChange(text);
    const typed = text.trim().toLowerCase();
    // A suggestion equal to the text is left out, as choosing it would change nothing: with "main"
    // and "domain", typing "main" offers only "domain". Blank text offers nothing.
    offer(typed ? suggestions.filter((one) => one.toLowerCase().includes(typed) && one !== text) : []);
  };
  const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key === "ArrowDown" && suggestions.length > 0) {
      event.preventDefault();
      // An open list keeps its filter when the focus moves into it; a closed one opens with every
      // suggestion.
      const texts = isOpen ? offered : suggestions;
      offer(texts, texts[0]);
      return;
    }
    // The key's default stays in force, so Tab still moves on, and the caller's handler still
    // hears it.
    if (event.key === "Enter" || event.key === "Tab") close();
    attributes.onKeyDown?.(event);
  };

  return (
    <span ref={root} className={joinClasses("ui-suggestion-input", className)}>
      <TextInput
        {...attributes}
        ref={field}
        role="combobox"
        autoComplete="off"
        aria-expanded={isOpen}
        aria-controls={isOpen ? menuId : undefined}
        value={value}
        onChange={(event) => type(event.target.value)}
        onClick={() => offer(isOpen ? [] : suggestions)}
        onKeyDown={handleKey}
      />
      {isOpen && (
        <SelectMenu
          id={menuId}
          root={root}
          value={value}
          options={offered.map((text) => ({ value: text, label: text }))}
          place={place}
          compact
          align="start"
          ariaLabel={attributes["aria-label"]}
          onChoose={(text) => {
            onChange(text);
            close();
          }}
          onType={(character) => {
            // A letter typed in the list goes to the end of the text, "de" and "b" giving "deb",
            // and is filtered like any other typing. The field then takes the focus for the keys
            // that follow.
            type(value + character);
            field.current?.focus();
          }}
          onClose={close}
        />
      )}
    </span>
  );
}
