import { spawnSync } from "node:child_process";
import path from "node:path";

/** Each of them prints a table of ratios: how quick the application is beside another program in the same run. */
const COMPARISONS = ["start", "terminal", "ssh", "slow-line", "files", "changes", "transfers", "monitor"];

const [chosen, ...words] = process.argv.slice(2);
if (chosen && !COMPARISONS.includes(chosen)) {
  console.error(`There is no comparison "${chosen}"; there are ${COMPARISONS.join(", ")}.`);
  process.exit(1);
}
// One after another, since each needs the machine for itself.
for (const name of chosen ? [chosen] : COMPARISONS) {
  const { status } = spawnSync(process.execPath, [path.join(import.meta.dirname, `${name}.ts`), ...words], {
    stdio: "inherit",
  });
  if (status !== 0) process.exitCode = 1;
}
