type OutputHandler = (text: string) => Promise<void>;

const outputHandlers = new Map<string, OutputHandler>();
/** Output of sessions that no terminal shows yet. The core stops sending where much of it waits. */
const waitingOutput = new Map<string, { text: string; settle(): void }[]>();

// The whole window listens once, from its first moment, so that nothing is missed while terminals come and go.
window.zyravik.ssh.onData((sessionId, text) => {
  const handler = outputHandlers.get(sessionId);
  if (handler) return handler(text);
  return new Promise<void>((settle) => {
    const waiting = waitingOutput.get(sessionId) ?? [];
    waiting.push({ text, settle });
    waitingOutput.set(sessionId, waiting);
  });
});

/**
 * Hands a session's output to its terminal, starting with what has waited. The handler's promise resolves when the
 * terminal has parsed the text; only then does the core send more. The function returned ends it.
 */
export function registerSshDataHandler(sessionId: string, handler: OutputHandler): () => void {
  outputHandlers.set(sessionId, handler);
  for (const { text, settle } of waitingOutput.get(sessionId) ?? []) void handler(text).then(settle);
  waitingOutput.delete(sessionId);
  return () => {
    if (outputHandlers.get(sessionId) === handler) outputHandlers.delete(sessionId);
  };
}

export const readWaitingOutput = (sessionId: string): string =>
  (waitingOutput.get(sessionId) ?? []).map(({ text }) => text).join("");

export function dropWaitingOutput(sessionId: string): void {
  for (const { settle } of waitingOutput.get(sessionId) ?? []) settle();
  waitingOutput.delete(sessionId);
}
