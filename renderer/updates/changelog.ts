/** What lines of a changelog already begin with: blanks, bullets, dashes. */
const EXISTING_BULLET_PREFIX = /^[\s•·*\-–—]+/;

export function splitChangelog(changelog: string | null | undefined): string[] {
  return (changelog ?? "")
    .split(/\r?\n/)
    .map((line) => line.replace(EXISTING_BULLET_PREFIX, "").trim())
    .filter((line) => line !== "");
}

/** The changelog as lines that all begin with the same bullet. */
export function formatChangelogBullets(changelog: string | null | undefined): string {
  return splitChangelog(changelog)
    .map((line) => `• ${line}`)
    .join("\n");
}
