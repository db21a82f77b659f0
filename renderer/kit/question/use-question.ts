import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";

interface Pending<Question, Answer> {
  readonly id: number;
  readonly question: Question;
  resolve(answer: Answer): void;
}

/**
 * Asks one question at a time, and returns a promise of its answer. A newer question, or the end of the component,
 * answers the one still open with `unanswered`, so that nobody waits for ever.
 */
export function useQuestion<Question, Answer>(unanswered: Answer) {
  const [pending, setPending] = useState<Pending<Question, Answer> | null>(null);
  const open = useRef<Pending<Question, Answer> | null>(null);

  const [actions] = useState(() => {
    let lastId = 0;
    const answer = (value: Answer) => {
      const answered = open.current;
      open.current = null;
      setPending(null);
      answered?.resolve(value);
    };
    const ask = (question: Question) => {
      answer(unanswered);
      return new Promise<Answer>((resolve) => {
        open.current = { id: ++lastId, question, resolve };
        // It has to be there before the next key is handled, which may take it back.
        flushSync(() => setPending(open.current));
      });
    };
    return { ask, answer, cancel: () => answer(unanswered) };
  });

  useEffect(() => actions.cancel, [actions]);

  return { ...actions, pending };
}
