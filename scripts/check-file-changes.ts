import { readFileSync } from "node:fs";
import { glob } from "node:fs/promises";

/**
 * Who may use the functions that delete, move or overwrite local files. Whatever the program did not make is changed
 * only in `main/utils/local-changes.ts`, which replaces nothing that the user was not asked about.
 */
const MAY_CHANGE: Record<string, string[]> = {
  "holds the rules for all others": ["main/utils/local-changes.ts", "main/utils/drive-files.ts"],
  "changes only staging files, which their names tell": [
    "main/sftp/local-staging.ts",
    "main/ssh/worker/transfers/",
    "main/transfers/file-download.ts",
    "main/transfers/folders/packed-download.ts",
    "main/transfers/folders/path-case.ts",
    "main/transfers/folders/unfinished-files.ts",
    "main/transfers/folders/unpack.ts",
    "main/transfers/targets.ts",
  ],
  "writes what the user has named in the system's dialog, which asks": ["main/app/system-handlers.ts"],
  "changes only files of the application itself": [
    "desktop/",
    "main/app/browser-profile.ts",
    "main/app/previous-data-directory.ts",
    "main/rdp/rdp-manager.ts",
    "main/ssh/session-log-handlers.ts",
    "main/store/",
    "main/transfers/rclone/config-files.ts",
    "main/update/",
    "main/utils/data-directory.ts",
    "main/utils/json-file.ts",
    "main/utils/logs.ts",
    "main/utils/private-files.ts",
    "main/utils/replace-file.ts",
    "main/utils/set-aside.ts",
  ],
};

/** They also create files, which may overwrite others. */
const CHANGES = ["rm", "rmdir", "unlink", "rename", "truncate", "ftruncate", "writeFile", "copyFile", "cp"]
  .flatMap((name) => [name, `${name}Sync`])
  .concat("open", "openSync", "createWriteStream", "replaceFile", "moveOver");
const MODULES = /^node:fs(\/promises)?$|\/(drive-files|replace-file)\.ts$/;
const IMPORT = /^import (?!type )([^;]*?) from "([^"]+)";/gm;

/** The imported functions that can change files. */
function findChanges(code: string): string[] {
  const found = [...code.matchAll(IMPORT)].flatMap(([, names = "", module = ""]) => {
    if (!MODULES.test(module)) return [];
    const [, whole] = /^(?:\* as )?(\w+)/.exec(names) ?? [];
    const members = whole
      ? [...code.matchAll(new RegExp(`\\b${whole}\\.(?:promises\\.)?(\\w+)`, "g"))].map(([, name = ""]) => name)
      : [];
    const named = names.replace(/^[^{]*\{?/, "").split(/[\s,{}]+/);
    return [...members, ...named];
  });
  return found.filter((name) => CHANGES.includes(name));
}

/**
 * Who may do the same on servers. Whatever the program did not make is changed there only by
 * `main/sftp/remote-changes.ts`.
 */
const MAY_CHANGE_ON_SERVERS: Record<string, string[]> = {
  "holds the rules for all others": ["main/sftp/changes/"],
  "carries out the requests": ["main/ssh/sftp-requests.ts", "main/ssh/worker/sftp-requests.ts"],
  "changes only staging files, which their names tell": [
    "main/documents/remote-documents.ts",
    "main/sftp/remote-cleanup.ts",
    "main/transfers/folders/packed-download.ts",
    "main/transfers/folders/path-case.ts",
    "main/transfers/folders/unfinished-files.ts",
  ],
};

const REQUEST = /\bsftp(?:Rename|Unlink|Rmdir|AtomicReplace|MoveOver|WriteFile\w*)\b/g;
/** A word of a shell command with its first argument, or an output that replaces a file. */
const COMMAND =
  /(?<![\w$./-])(?:rm|rmdir|unlink|mv|truncate) +(?=[-"'$./])|(?<=\s)>(?= *(?:"\$|\$\{(?:shellQuote|quotePath)))/g;
const COMMENT = /\/\*.*?\*\/|^\s*\/\/.*?$/gms;

const findServerChanges = (code: string): string[] => {
  const text = code.replace(COMMENT, "");
  return [...text.matchAll(REQUEST), ...text.matchAll(COMMAND)].map(([change]) => change.trim());
};

/** Names the files that make such changes and may not, and the places of the list that make none. */
async function check(
  files: string,
  mayChange: Record<string, string[]>,
  find: (code: string) => string[],
  rule: string,
): Promise<string[]> {
  const problems: string[] = [];
  const allowed = Object.values(mayChange).flat();
  const unused = new Set(allowed);
  for await (const name of glob(files, { exclude: ["**/*.test.ts"] })) {
    const file = name.replaceAll("\\", "/");
    const [change] = find(readFileSync(file, "utf8"));
    if (!change) continue;
    const place = allowed.find((place) => (place.endsWith("/") ? file.startsWith(place) : file === place));
    if (place) unused.delete(place);
    else problems.push(`${file} uses ${change}, but ${rule}`);
  }
  for (const place of unused) problems.push(`${place} need not be in a list of scripts/check-file-changes.ts any more`);
  return problems;
}

const problems = [
  ...(await check(
    "{desktop,main}/**/*.ts",
    MAY_CHANGE,
    findChanges,
    "local files are changed only in main/utils/local-changes.ts",
  )),
  ...(await check(
    "{main,renderer}/**/*.{ts,tsx}",
    MAY_CHANGE_ON_SERVERS,
    findServerChanges,
    "files on servers are changed only through main/sftp/remote-changes.ts",
  )),
];
for (const problem of problems) console.error(problem);
if (problems.length > 0) process.exitCode = 1;
