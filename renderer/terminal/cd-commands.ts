/** "/" and the names that remain once "." and ".." are carried out. */
export function normalizeAbsolutePath(path: string): string {
  const parts: string[] = [];
  for (const part of path.replaceAll("\\", "/").split("/")) {
    if (part === "..") parts.pop();
    else if (part && part !== ".") parts.push(part);
  }
  return `/${parts.join("/")}`;
}

/** A prompt may stand before the first command, so that a whole line of a terminal can be read. */
const CD_COMMAND =
  /(?:^|;|\n|&&|\|\||[#$>%](?=\s))[^\S\n]*cd(?:[^\S\n]+--(?!\S))?(?:[^\S\n]+(?:'([^']*)'|"([^"]*)"|((?:\\.|[^\s;&|'"\\])+)))?[^\S\n]*(?=$|;|\n|&&|\|\|)/g;

/** Where the `cd` commands of a command line lead, in order; "~" for one without a target. */
export function parseCdTargets(command: string): string[] {
  return [...command.matchAll(CD_COMMAND)].map(
    ([, single, double, bare]) => single ?? double ?? bare?.replace(/\\(.)/g, "$1") ?? "~",
  );
}

/** What only the remote shell can resolve. */
const NEEDS_SHELL = /^-$|^~[^/]|[$`*?{}[\]]/;

/** The directory after the command line's `cd` commands; none when it has none that can be followed. */
export function resolveCwdFromCommand(currentPath: string, homePath: string, command: string): string | undefined {
  const targets = parseCdTargets(command).filter((target) => !NEEDS_SHELL.test(target));
  if (targets.length === 0) return undefined;
  return targets.reduce((directory, target) => {
    if (target === "~" || target.startsWith("~/")) return normalizeAbsolutePath(`${homePath}/${target.slice(1)}`);
    return normalizeAbsolutePath(target.startsWith("/") ? target : `${directory}/${target}`);
  }, normalizeAbsolutePath(currentPath));
}
