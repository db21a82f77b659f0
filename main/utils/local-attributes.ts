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

const runScript = (script: string, ...paths: string[]) => runProgram("sh", ["-c", script, "sh", ...paths]);

/**
 * Whether a folder, or anything in it, may have such attributes. Ask this before many of its files are replaced: looking
 * at each of them takes longer than writing a small file.
 */
export const mayHaveAttributes = async (folder: string): Promise<boolean> =>
  process.platform === "linux" &&
  onDrive("read", (place: string) => runScript(FIND_SCRIPT, place))(folder).then(
    ({ output }) => output !== "",
    () => true,
  );

/** Gives a new file both from the one that it will replace, with the mode, as far as the disk and the system allow. */
export async function copyAttributes(replaced: string, staging: string): Promise<void> {
  if (process.platform !== "linux") return;
  await onDrive("write", (file: string) => runScript(COPY_SCRIPT, file, staging))(replaced);
}
