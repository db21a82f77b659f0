import path from "node:path";
import type { Desktop } from "../../desktop/types.ts";
import { type FileSetAside, onFileSetAside } from "../store/set-aside.ts";
import { debugLog, messageOf } from "./logs.ts";
import { getAliveWindow } from "./quitting.ts";

/** Files found damaged together are told of together. */
const GATHER_FOR_MS = 1000;

/** Tells the user of every configuration file that could not be used, and where its content is kept. */
export function reportDamagedFiles(desktop: Desktop): void {
  let found: FileSetAside[] = [];
  const report = async () => {
    const files = found;
    found = [];
    try {
      await desktop.showMessageBox({
        type: "warning",
        title: "Zyravik",
        message: "部分配置文件已损坏，无法完整读取",
        detail: files
          .map(({ path: file, keptAs, reason }) => `${path.basename(file)}：${reason}\n原内容保留在：${keptAs}`)
          .join("\n\n"),
        buttons: ["好"],
        owner: getAliveWindow(),
      });
    } catch (error) {
      debugLog(`[store] ${messageOf(error)}`);
    }
  };
  onFileSetAside((file) => {
    if (found.length === 0) setTimeout(report, GATHER_FOR_MS);
    found.push(file);
  });
}
