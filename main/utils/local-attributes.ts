import { runProgram } from "../../desktop/run-program.ts";
import { onDrive } from "./drive-files.ts";

/*
 * Node.js knows the mode and owner of a file, but neither its access control list nor its extended attributes. With such
 * a list, the group's bits of the mode are what the list grants at most. On a new file without the list they would let
 * the group in, and nobody else whom the list names. So programs of the system look after both, where Linux has them.
 */
const FIND_SCRIPT = `
{ ls -dln "$1"; ls -lnAR "$1"; } 2>/dev/null | cut -c 11 | grep -q + && echo list && exit
! command -v getfattr >/dev/null || getfattr -RP "$1" 2>/dev/null | head -n 1
`;
const COPY_SCRIPT = `
cp --attributes-only --preserve=all --no-preserve=ownership,timestamps "$1" "$2" 2>/dev/null ||
  getfacl -p "$1" 2>/dev/null | setfacl --set-file=- "$2" 2>/dev/null
`;

/** To look at a huge folder for longer would take more time than it saves. */
const FIND_TIMEOUT_S = 10;
/** The exit code of `timeout`, which also ends what the script has started. */
const TIMED_OUT = 124;

/**
 * Whether a folder, or anything in it, may have such attributes. Ask this before many of its files are replaced: looking
 * at each of them takes longer than writing a small file.
 */
export async function mayHaveAttributes(folder: string): Promise<boolean> {
  if (process.platform !== "linux") return false;
  const find = onDrive("read", (place: string) =>
    runProgram("timeout", [`${FIND_TIMEOUT_S}`, "sh", "-c", FIND_SCRIPT, "sh", place]),
  );
  return find(folder).then(
    ({ code, output }) => code === TIMED_OUT || output !== "",
    () => true,
  );
}

/** Gives a new file both from the one that it will replace, with the mode, as far as the disk and the system allow. */
export async function copyAttributes(replaced: string, staging: string): Promise<void> {
  if (process.platform !== "linux") return;
  await onDrive("write", (file: string) => runProgram("sh", ["-c", COPY_SCRIPT, "sh", file, staging]))(replaced);
}
