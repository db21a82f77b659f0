/**
 * Call this with each question to a worker, and the function returned when it has answered. The seconds are counted,
 * because the computer may sleep.
 */
export function watchSilence(maxSeconds: number, onStuck: () => void): () => void {
  let seconds = 0;
  const timer = setInterval(() => ++seconds === maxSeconds && onStuck(), 1000);
  return () => clearInterval(timer);
}
