import { quotePath } from "../sftp/remote-command.ts";

interface ArchiveFormat {
  suffixes: string[];
  /** What the server needs to unpack it. */
  programs: string[];
  /** Matches file names in which the program would interpret characters as wildcards, even if they are quoted. */
  wildcards?: RegExp;
  /** Both paths must already be quoted. */
  command(archive: string, directory: string): string;
}

const tar = (options: string) => (archive: string, directory: string) => `tar ${options} ${archive} -C ${directory}`;

/**
 * An exit code of 1 may only be a warning, for example about backslashes in the names, or mean that some files were
 * skipped. So the files are counted.
 */
function unzip(archive: string, directory: string): string {
  const packed = `unzip -Z1 ${archive} | grep -vc '[/\\\\]$'`;
  const unpacked = `find ${directory} ! -type d | grep -c ''`;
  return `{ unzip -q -o ${archive} -d ${directory} || { [ $? = 1 ] && [ "$(${packed})" = "$(${unpacked})" ]; }; }`;
}

/** Also exits with 1 after a mere warning. Then each file in its list has to be there. */
function unrar(archive: string, directory: string): string {
  const list = `unrar lb ${archive}`;
  const isThere = `[ -e ${directory}/"$name" ] || [ -L ${directory}/"$name" ]`;
  const isWhole = `[ -n "$(${list})" ] && ${list} | while IFS= read -r name; do ${isThere} || exit 1; done`;
  return `{ unrar x -o+ ${archive} ${directory}/ || { [ $? = 1 ] && ${isWhole}; }; }`;
}

const ARCHIVE_FORMATS: ArchiveFormat[] = [
  { suffixes: [".tar.gz", ".tgz"], programs: ["tar"], command: tar("-xzf") },
  { suffixes: [".tar.bz2", ".tbz2"], programs: ["tar", "bzip2"], command: tar("-xjf") },
  { suffixes: [".tar.xz", ".txz"], programs: ["tar", "xz"], command: tar("-xJf") },
  { suffixes: [".tar.zst", ".tzst"], programs: ["tar", "zstd"], command: tar("--zstd -xf") },
  { suffixes: [".zip"], programs: ["unzip"], wildcards: /[*?[\\]/, command: unzip },
  { suffixes: [".tar"], programs: ["tar"], command: tar("-xf") },
  {
    suffixes: [".7z"],
    programs: ["7z"],
    wildcards: /[*?]/,
    command: (archive, directory) => `7z x ${archive} -o${directory} -y`,
  },
  { suffixes: [".rar"], programs: ["unrar"], wildcards: /[*?]/, command: unrar },
];

export const detectRemoteArchiveFormat = (name: string): ArchiveFormat | undefined =>
  ARCHIVE_FORMATS.find(({ suffixes }) => suffixes.some((suffix) => name.toLowerCase().endsWith(suffix)));

export function buildRemoteArchiveExtractCommand(format: ArchiveFormat, archive: string, directory: string): string {
  const [from, to] = [quotePath(archive), quotePath(directory)];
  // unzip treats its argument as a pattern: for "a[1].zip" it would unpack "a1.zip". Not every version can escape such
  // characters, so the archive is passed as standard input.
  return format.wildcards?.test(archive) ? `${format.command("/dev/stdin", to)} <${from}` : format.command(from, to);
}
