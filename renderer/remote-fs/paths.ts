/** The parent of "/" is "/". */
export function getParentPath(path: string): string {
  const trimmed = path.endsWith("/") ? path.slice(0, -1) : path;
  return trimmed.slice(0, Math.max(0, trimmed.lastIndexOf("/"))) || "/";
}

/** Always an absolute path. */
export function posixJoin(...parts: string[]): string {
  const names = parts.map((part) => part.replace(/^\/+|\/+$/g, "")).filter(Boolean);
  return `/${names.join("/")}`;
}

export const joinSftpPath = (parent: string, name: string): string => posixJoin(parent, name);

export const pathComponents = (path: string): string[] => path.split("/").filter(Boolean);

/** The last name of a path; "/" for the root. */
export const basename = (path: string): string => pathComponents(path).at(-1) ?? "/";

/** The directories above a path, root first. The root counts as its own. */
export function getSftpAncestorPaths(path: string): string[] {
  const names = pathComponents(path).slice(0, -1);
  return ["/", ...names.map((_, index) => posixJoin(...names.slice(0, index + 1)))];
}

/** Whether a path lies below a directory, at any depth. */
export const isInside = (path: string, directory: string): boolean =>
  path !== directory && path.startsWith(directory === "/" ? "/" : `${directory}/`);

/** The absolute path that a path means in a directory, without "." and "..". */
export function resolvePath(directory: string, path: string): string {
  const step = (resolved: string, name: string) =>
    name === ".." ? getParentPath(resolved) : posixJoin(resolved, name);
  return pathComponents(path)
    .filter((name) => name !== ".")
    .reduce(step, path.startsWith("/") ? "/" : directory);
}
