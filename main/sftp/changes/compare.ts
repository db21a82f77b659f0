import path from "node:path/posix";
import { coreFailure, kindOf } from "../../../bridge/error-kinds.ts";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { sshManager } from "../../ssh/manager.ts";
import { outputOf, quotePath } from "../remote-command.ts";
import { SHELL_FUNCTIONS } from "./shell-functions.ts";
import { isWithin } from "./uses.ts";

/*
 * Compares the places of two paths, not the paths themselves: those may be on other disks. One disk can be mounted in
 * several places, and one mounted disk can consist of several volumes: a rename crosses neither border.
 */
const COMPARE_SCRIPT = `${SHELL_FUNCTIONS}
if holds_mount "$1"; then printf %s "$mount" >&2; exit 11; fi
if exists "$2"; then
  if [ "$1" -ef "$2" ]; then printf same; exit; fi
  if holds_mount "$2"; then printf %s "$mount" >&2; exit 11; fi
  ! is_within "\${1%/*}" "$2" && ! is_within "\${2%/*}" "$1" || exit 12
fi
describe() { echo "$(stat -c %d "$1" 2>/dev/null)$(df -P "$1" | sed '1d; s/.*%//')"; }
[ "$(describe "\${1%/*}/")" = "$(describe "\${2%/*}/")" ] || printf far
`;

const isInside = () => coreFailure("不能用文件夹自身内部的内容替换它，也不能把它移入自身");

const REFUSALS = new Map<unknown, (mount: string) => Error>([
  [11, (mount) => coreFailure("其中挂载了另一个磁盘，不能移动或替换: {}", { values: [mount] })],
  [12, isInside],
]);

/** Two paths are "same" if they lead to one file or folder, and "far" if they are on different disks. */
export type Relation = "same" | "near" | "far";

/**
 * Fails if the source must not be moved to the destination, or take the place of what is there. Returns "near" if the
 * relation cannot be determined, so that the server's own error is reported.
 */
export async function compare(sessionId: string, sourcePath: string, destinationPath: string): Promise<Relation> {
  if (isWithin(sourcePath, destinationPath) || isWithin(destinationPath, sourcePath)) throw isInside();
  const paths = [sourcePath, destinationPath].map((it) => quotePath(path.normalize(it).replace(/(?<=.)\/$/, "")));
  try {
    const result = await sshManager.execWithStatus(
      sessionId,
      `sh -c ${shellQuote(COMPARE_SCRIPT)} sh ${paths.join(" ")}`,
    );
    const refusal = REFUSALS.get(result.code);
    if (refusal) throw refusal(result.stderr);
    const output = outputOf(result);
    return output === "same" || output === "far" ? output : "near";
  } catch (error) {
    if (kindOf(error) === "unsupported") return "near";
    throw error;
  }
}
