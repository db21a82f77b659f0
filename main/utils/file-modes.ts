/**
 * Who may do what with a file that arrives under a new name: nobody gets more rights than at its source. The owner may
 * read and write, or an interrupted transfer could not go on. Some servers tell no mode.
 */
export const newFileMode = (sourceMode = 0): number | undefined =>
  sourceMode === 0 ? undefined : 0o600 | (sourceMode & 0o177);

/** The same for a folder, whose mode may be all that protects its files. Windows knows no modes. */
export const newFolderMode = (sourceMode = 0): number | undefined =>
  sourceMode === 0 || process.platform === "win32" ? undefined : 0o700 | (sourceMode & 0o77);

/** For a file that will replace another one: nobody else may read it until it has that one's mode. */
export const replacingFileMode = (sourceMode = 0): number => 0o600 | (sourceMode & 0o100);

/** The mode of the replaced file stays, but a script that has come for it can be run by all who may read it. */
export const modeAfterReplacing = (replacedMode: number, replacingMode: number): number =>
  (replacedMode & 0o7777) | (replacingMode & 0o100 ? (replacedMode & 0o444) >> 2 : 0);
