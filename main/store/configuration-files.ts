/**
 * Every file in which the user's configuration lives, by its name in the data directory. Whatever copies, backs up,
 * checks or resets the configuration goes by this table. The vault and the keys belong to it: without them every
 * password in the other files is lost.
 */
export const CONFIGURATION_FILES: readonly string[] = [
  "connections.json",
  "settings.json",
  "colorschemes.json",
  "quickcmds.json",
  "commandHistory.json",
  "credential-vault.json",
  "keystore.json",
];

const lowerCaseNames = new Set(CONFIGURATION_FILES.map((name) => name.toLowerCase()));

/** Whether a directory entry is one of them; letter case does not count. */
export const isConfigurationFile = (name: string): boolean => lowerCaseNames.has(name.toLowerCase());
