import { connections } from "./connections.ts";
import { dialogs } from "./dialogs.ts";
import { files } from "./files.ts";
import { monitor } from "./monitor.ts";
import { network } from "./network.ts";
import { settings } from "./settings.ts";
import { shell } from "./shell.ts";
import { terminal } from "./terminal.ts";

/** Every text of the interface in Chinese: namespace, key, text. */
export const zhCN = {
  ...shell,
  ...terminal,
  ...connections,
  ...files,
  ...monitor,
  ...network,
  ...settings,
  ...dialogs,
} as const;
