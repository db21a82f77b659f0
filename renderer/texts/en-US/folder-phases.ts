/**
 * What the core says of a folder transfer's phase. Each "{}" stands for a value, in the same order in both languages.
 */
export const FOLDER_PHASES: Record<string, string> = {
  "准备传输...": "Preparing…",
  "已跳过（同名目标保留）": "Skipped",
  "比对远端文件...": "Comparing…",
  "比对远端文件 {}": "Comparing {}",
  "比对本地文件...": "Comparing…",
  "扫描远端多余文件...": "Looking for extra files…",
  "扫描远端 {} 文件 / {} 目录...": "Scanning: {} file(s), {} folder(s)",
  "清理远端多余文件 {}": "Deleting extra files {}",
  "清理本地多出的文件...": "Removing extra files…",
  "扫描文件中...": "Scanning…",
  "扫描中 [{}s] ({} 文件, {} 目录) active={}...": "Scanning for {} s: {} file(s), {} folder(s)",
  "打包中...": "Packing…",
  "解压中...": "Unpacking…",
  "解压 {} 项": "Unpacking: {} file(s)",
  "完成 {}/{}": "{} of {} done",
  "完成 {} 项": "{} file(s)",
  "完成 (空目录)": "Nothing to transfer",
  "失败 {} 项": "{} file(s) failed",
};
