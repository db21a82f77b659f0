import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Desktop } from "../../desktop/types.ts";
import { type FileSetAside, onFileSetAside } from "../store/set-aside.ts";
import { debugLog, messageOf } from "./logs.ts";
import { getAliveWindow } from "./quitting.ts";

/** The page asks for most files soon after it has opened; what is found damaged then is told in one box. */
const GATHER_FOR_MS = 2000;

/** Tells the user of every configuration file that could not be used, and where its content is kept. */
export function reportDamagedFiles(desktop: Desktop): void {
  let found: FileSetAside[] = [];
  let isReporting = false;

  async function report() {
    if (isReporting) return;
    isReporting = true;
    while (found.length > 0) {
      await sleep(GATHER_FOR_MS);
      const files = found;
      found = [];
      await showFiles(desktop, files).catch((error) => debugLog(`[store] ${messageOf(error)}`));
    }
    isReporting = false;
  }

  onFileSetAside((file) => {
    found.push(file);
    void report();
  });
}

const showFiles = (desktop: Desktop, files: FileSetAside[]) =>
  desktop.showMessageBox({
    type: "warning",
    title: "Zyravik",
    message: "部分配置文件已损坏，无法完整读取",
    detail: files
      .map(({ path: file, keptAs, reason }) => `${path.basename(file)}：${reason}\n原内容保留在：${keptAs}`)
      .join("\n\n"),
    buttons: ["好"],
    owner: getAliveWindow(),
  });
