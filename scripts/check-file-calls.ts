/*
 * Searches the sources below desktop and main, tests apart, for synchronous functions of node:fs
 * and compares the finds with a list of permitted files. The comparison goes both ways: an
 * unlisted file that names such a function is a problem, and so is a listed file that names none
 * or is not found. Paths are relative to the working directory, so the script has to run from the
 * root of the project.
 */
import fs from "node:fs";
import { glob } from "node:fs/promises";

/**
 * Who may use the file functions of Node.js that wait for the disk. All terminals stand still meanwhile, and a network
 * drive may not answer at all. Everybody else uses `node:fs/promises`, and what touches many files of the user
 * `main/utils/drive-files.ts`.
 */
const MAY_WAIT: Record<string, string[]> = {
  "runs before the first window": [
    "desktop/browser/debian-launcher.ts",
    "desktop/find-program.ts",
    "desktop/browser/profile.ts",
    "desktop/browser/start-failures.ts",
    "desktop/installation.ts",
    "desktop/locale.ts",
    "desktop/secure-storage.ts",
    "desktop/single-instance.ts",
    "main/app/browser-profile.ts",
    "main/app/previous-data-directory.ts",
    "main/app/start.ts",
    "main/app/tray.ts",
    "main/store/factory-reset.ts",
    "main/update/start-guard.ts",
    "main/utils/data-directory.ts",
  ],
  "has a thread or a process of its own": [
    "main/ssh/worker/ssh2-internals.ts",
    "main/ssh/worker/transfers/small-files-thread.ts",
    "main/update/installer/extract.ts",
    "main/update/installer/swap.ts",
    "main/utils/local-changes.ts",
  ],
  "reads what the system keeps in memory": ["desktop/processes.ts", "main/utils/drives.ts"],
  "uses only small files of the application itself": [
    "desktop/dialogs/message-box.ts",
    "main/store/secrets/legacy-cipher.ts",
    "main/transfers/rclone/config-files.ts",
    "main/transfers/rclone/program.ts",
    "main/transfers/transfer-store.ts",
    "main/update/check.ts",
    "main/update/install.ts",
    "main/update/snapshots.ts",
    "main/update/updater.ts",
    "main/utils/json-file.ts",
    "main/utils/logs.ts",
    "main/utils/private-files.ts",
    "main/utils/read-json.ts",
    "main/utils/set-aside.ts",
  ],
};

/**
 * The reasons serve the reader alone. The loop strikes out each file it meets, so what remains
 * afterwards was not found.
 */
const allowed = new Set(Object.values(MAY_WAIT).flat());
const problems: string[] = [];
for await (const file of glob("{desktop,main}/**/*.ts", { exclude: ["**/*.test.ts"] })) {
  // This searches plain text, so a name in a comment or a string counts as well.
  const names = fs.readFileSync(file, "utf8").match(/\b\w+Sync\b/g) ?? [];
  // Drops names ending in Sync that node:fs does not have, such as a project's own functions. Only
  // the first real one is reported.
  const [waiting] = names.filter((name) => name in fs);
  // delete also tells whether the file was listed. The list is written with slashes, while glob
  // gives backslashes on Windows.
  const isAllowed = allowed.delete(file.replaceAll("\\", "/"));
  if (waiting && !isAllowed) problems.push(`${file} uses ${waiting}, for which all sessions wait`);
  if (!waiting && isAllowed) problems.push(`${file} need not be in the list of scripts/check-file-calls.ts any more`);
}
for (const file of allowed) problems.push(`${file}, in the list of scripts/check-file-calls.ts, does not exist`);

for (const problem of problems) console.error(problem);
if (problems.length > 0) process.exitCode = 1;
