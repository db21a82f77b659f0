import { type KeyboardEvent, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { useImeCompositionGuard } from "./composition.ts";
import { TextInput } from "./text-input.tsx";

const MAX_NAME_LENGTH = 256;

interface NameFieldProps {
  name?: string;
  /** Says what is missing while nothing is typed. */
  placeholder: string;
  /** Whether an empty name ends the typing like any other. */
  mayBeEmpty?: boolean;
  /** Called once, by Enter or by leaving the field. */
  onSubmit(name: string): void;
  onCancel(): void;
}

/** A name typed in the place where it will stand. */
export function NameField({ name = "", placeholder, mayBeEmpty = false, onSubmit, onCancel }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  const isDone = useRef(false);
  const [isRefused, setRefused] = useState(false);
  const { isComposing, ...composition } = useImeCompositionGuard();
  // Removing the field also takes its focus, which must not count as a second answer.
  const end = (answer: () => void) => {
    if (isDone.current) return;
    isDone.current = true;
    answer();
  };
  const submit = (typed: string) => end(() => onSubmit(typed));
  const leave = useEffectEvent((typed: string) => {
    if (typed.trim()) submit(typed);
    else end(onCancel);
  });
  useLayoutEffect(() => {
    const input = field.current;
    input?.focus();
    input?.select();
    // When a dialog closes with the field in it, no blur event is sent.
    return () => leave(input?.value ?? "");
  }, []);

  const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
    if (isComposing(event)) return;
    const typed = event.currentTarget.value;
    if (event.key === "Escape") {
      event.preventDefault();
      end(onCancel);
    } else if (event.key === "Enter") {
      event.preventDefault();
      if (typed.trim() || mayBeEmpty) return submit(typed);
      event.currentTarget.value = "";
      setRefused(true);
    }
  };

  return (
    <TextInput
      {...composition}
      ref={field}
      density="compact"
      className="ui-name-field"
      defaultValue={name}
      placeholder={placeholder}
      aria-label={placeholder}
      // Tells the window to leave these keys to the field.
      aria-keyshortcuts="Escape"
      maxLength={MAX_NAME_LENGTH}
      invalid={isRefused}
      aria-invalid={isRefused || undefined}
      onChange={() => setRefused(false)}
      onKeyDown={handleKey}
      onBlur={(event) => leave(event.currentTarget.value)}
    />
  );
}
