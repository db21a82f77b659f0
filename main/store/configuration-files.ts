export interface ConfigurationFile {
  /** Its name in the data directory. */
  name: string;
  /** What it holds, as a message names it. */
  label: string;
}

/**
 * Every file in which the user's configuration lives, in the order in which messages list them. Whatever copies, backs
 * up, checks or resets the configuration goes by this table. The vault and the keys belong to it: without them every
 * password in the other files is lost.
 */
export const CONFIGURATION_FILES: readonly ConfigurationFile[] = [
  { name: "connections.json", label: "连接" },
  { name: "settings.json", label: "设置" },
  { name: "colorschemes.json", label: "配色" },
  { name: "quickcmds.json", label: "快捷命令" },
  { name: "commandHistory.json", label: "命令历史" },
  { name: "credential-vault.json", label: "凭据库" },
  { name: "keystore.json", label: "密钥" },
];

const lowerCaseNames = new Set(CONFIGURATION_FILES.map(({ name }) => name.toLowerCase()));

/** Whether a directory entry is one of them; letter case does not count. */
export const isConfigurationFile = (name: string): boolean => lowerCaseNames.has(name.toLowerCase());
