/** A duration as on a clock: 0:59, 59:59, 1:00:00, 100:00:00. */
export function formatDuration(ms: number): string {
  // Rounded down, so a second counts once it is over. 3,723,000 ms are 3723 s: 1 hour, 123 s left
  // for 2 minutes, and 3 s, giving 1:02:03.
  const seconds = Math.floor(ms / 1000);
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  const rest = twoDigits(seconds % 60);
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${rest}` : `${minutes}:${rest}`;
}
