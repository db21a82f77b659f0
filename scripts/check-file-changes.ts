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

const allowed = Object.values(MAY_CHANGE).flat();
const unused = new Set(allowed);
const problems: string[] = [];
for await (const name of glob("{desktop,main}/**/*.ts", { exclude: ["**/*.test.ts"] })) {
  const file = name.replaceAll("\\", "/");
  const [change] = findChanges(readFileSync(file, "utf8"));
  if (!change) continue;
  const place = allowed.find((place) => (place.endsWith("/") ? file.startsWith(place) : file === place));
  if (place) unused.delete(place);
  else problems.push(`${file} uses ${change}, but files are changed only in main/utils/local-changes.ts`);
}
for (const place of unused) problems.push(`${place} need not be in the list of scripts/check-file-changes.ts any more`);

for (const problem of problems) console.error(problem);
if (problems.length > 0) process.exitCode = 1;
