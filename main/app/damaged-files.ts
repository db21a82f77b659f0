import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Desktop } from "../../desktop/types.ts";
import type { Language } from "../utils/language.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { type FileSetAside, onFileSetAside } from "../utils/set-aside.ts";
import { getAliveWindow } from "../windows/quitting.ts";

/**
 * Most files are read soon after the page has opened. The damaged ones found within this time are reported in one box.
 */
const GATHER_FOR_MS = 2000;

const TEXTS = {
  "zh-CN": {
    message: "部分配置文件已损坏，无法完整读取",
    damaged: "不是有效的配置文件。原内容保留在：",
    "before-repair": "部分内容无法识别。原内容保留在：",
    close: "好",
  },
  "en-US": {
    message: "Some configuration files are damaged and could not be read in full",
    damaged: "Not a valid configuration file. What it held is kept in:",
    "before-repair": "Some of it could not be used. What it held is kept in:",
    close: "OK",
  },
} satisfies Record<Language, object>;

/** Notifies the user of every configuration file that could not be used, and where its content is kept. */
export function reportDamagedFiles(desktop: Desktop, readLanguage: () => Promise<Language>): void {
  let found: FileSetAside[] = [];
  let isReporting = false;

  async function report() {
    if (isReporting) return;
    isReporting = true;
    while (found.length > 0) {
      await sleep(GATHER_FOR_MS);
      const files = found;
      found = [];
      await showFiles(desktop, files, await readLanguage()).catch((error) => debugLog("store", messageOf(error)));
    }
    isReporting = false;
  }

  onFileSetAside((file) => {
    found.push(file);
    void report();
  });
}

function showFiles(desktop: Desktop, files: FileSetAside[], language: Language): Promise<number> {
  const texts = TEXTS[language];
  return desktop.showMessageBox({
    type: "warning",
    title: "Zyravik",
    message: texts.message,
    detail: files
      .map(({ path: file, keptAs, occasion }) => `${path.basename(file)}\n${texts[occasion]}\n${keptAs}`)
      .join("\n\n"),
    buttons: [texts.close],
    owner: getAliveWindow(),
  });
}
