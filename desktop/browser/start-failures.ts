/*
 * Turns the reasons why a browser cannot run into errors that carry one text in English and one in
 * Chinese, with a command or a step that helps where one is known. The functions return the error
 * and leave it to their caller to throw it. browserEnded chooses among causes: it searches what
 * the browser has printed and hands over to missingDisplay or missingSandbox when it recognises a
 * pattern. Commands depend on which programs findProgram finds, so one failure can give different
 * advice on two computers.
 */
import { existsSync, statSync } from "node:fs";
import { constants } from "node:os";
import path from "node:path";
import { findProgram } from "../find-program.ts";
import { DesktopMissingError, DisplayMissingError } from "../types.ts";
import { MINIMUM_BROWSER_VERSION } from "./minimum-version.ts";

/** Pass the address of the display if there is one that does not answer. */
export function missingDisplay(address?: string): DisplayMissingError {
  const install = findProgram("xvfb-run") ? "" : "apt-get install xvfb && ";
  const command = `${install}xvfb-run -a npm start`;
  // An address that is empty counts as none, because the condition tests for truth and not for
  // undefined.
  return new DisplayMissingError({
    english: `Zyravik needs a display, and ${address ? `${address} does not answer` : "there is none here"}. A virtual one will do: ${command}`,
    chinese: `Zyravik 需要图形显示，但${address ? `显示 ${address} 没有响应` : "当前环境没有"}。可以使用虚拟显示：${command}`,
  });
}

/**
 * The order decides: the first program that is found gives the command. Where both brew and
 * apt-get exist, the one for brew is shown.
 */
const INSTALL_BROWSER: [program: string, command: string][] = [
  ["winget.exe", "winget install Microsoft.Edge"],
  ["brew", "brew install --cask chromium"],
  ["apt-get", "apt-get install chromium"],
  ["dnf", "dnf install chromium"],
  ["pacman", "pacman -S chromium"],
  ["zypper", "zypper install chromium"],
];

export function missingBrowser(): DesktopMissingError {
  // Without a match, find gives undefined, ?. passes it on, and both texts fall back to advice
  // without a command.
  const command = INSTALL_BROWSER.find(([program]) => findProgram(program))?.[1];
  return new DesktopMissingError({
    english:
      "Zyravik shows its windows with Chromium, Chrome or Edge, and none of them is installed. " +
      (command ? `Install one with: ${command}` : "Install Chromium, Chrome or Edge"),
    chinese:
      "Zyravik 的窗口由 Chromium、Chrome 或 Edge 显示，但系统中没有安装其中任何一个。" +
      (command ? `安装命令：${command}` : "请安装 Chromium、Chrome 或 Edge"),
  });
}

/**
 * The version goes into the text as it was given. It may include the product, as in
 * Chrome/120.0.6099.5.
 */
export const browserTooOld = (browserPath: string, version: string): DesktopMissingError =>
  new DesktopMissingError({
    english:
      `Zyravik needs version ${MINIMUM_BROWSER_VERSION} of its browser or a newer one, but ${browserPath} is ${version}. ` +
      "Update it, or install another: Chromium, Chrome or Edge",
    chinese:
      `Zyravik 需要 ${MINIMUM_BROWSER_VERSION} 或更高版本的浏览器，但 ${browserPath} 的版本是 ${version}。` +
      "请更新它，或安装其他浏览器：Chromium、Chrome 或 Edge",
  });

export const profileInUse = (profileDirectory: string): DesktopMissingError =>
  new DesktopMissingError({
    english: `Another browser is using ${profileDirectory}. End it first`,
    chinese: `另一个浏览器正在使用 ${profileDirectory}，请先结束它`,
  });

/**
 * Only a full disk or an exhausted quota leads to the advice to delete something. Node.js reports
 * errno as a negative number, hence the minus before the constant.
 */
export function profileNotWritable(profileDirectory: string, error: NodeJS.ErrnoException): DesktopMissingError {
  // Node.js has no name for an exhausted quota.
  if (error.code !== "ENOSPC" && error.errno !== -constants.errno.EDQUOT) {
    return new DesktopMissingError({
      english: `The browser's folder ${profileDirectory} cannot be written: ${error.message}`,
      chinese: `浏览器的文件夹 ${profileDirectory} 无法写入：${error.message}`,
    });
  }
  const disk = diskOf(profileDirectory);
  return new DesktopMissingError({
    english: `The disk ${disk} is full, and the browser needs some space for its folder ${profileDirectory}. Delete something there and start Zyravik again`,
    chinese: `磁盘 ${disk} 已满，浏览器的文件夹 ${profileDirectory} 需要一些空间。请删除该磁盘上的一些文件，然后重新启动 Zyravik`,
  });
}

/** Returns the directory where the disk that holds the item is mounted. */
function diskOf(item: string): string {
  // Climbs until the parent lies on another device. With a disk mounted at /mnt/a, the missing
  // /mnt/a/browser leads to /mnt/a, whose device differs from that of /mnt, so /mnt/a is returned.
  const parent = path.dirname(item);
  const isMissing = !existsSync(item);
  // The root is its own parent, which ends the recursion. isMissing comes before statSync, which
  // would throw for a missing item.
  return parent !== item && (isMissing || statSync(parent).dev === statSync(item).dev) ? diskOf(parent) : item;
}

/** Explains why a browser ended right after its start, from what it has printed. */
export function browserEnded(browserPath: string, errorText: string): DesktopMissingError {
  if (/Missing X server|cannot open display|Failed to connect to Wayland/i.test(errorText)) {
    // With || a variable that is set but empty is passed over. If both are set, DISPLAY is the one
    // named.
    return missingDisplay(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  }
  if (/No usable sandbox/i.test(errorText)) return missingSandbox(browserPath);
  // Removes the position in the browser's source code, with which the line begins.
  const reason = errorText
    .trim()
    .split("\n")
    .at(-1)
    ?.replace(/^\[\S+\] /, "");
  // Quoting just the last line keeps the message on one line. A last line of
  // "[7:7:ERROR:main.cc(5)] No memory" becomes "No memory".
  return new DesktopMissingError({
    english: `The browser ${browserPath} ended as soon as it was started: ${reason}`,
    chinese: `浏览器 ${browserPath} 启动后立即退出：${reason}`,
  });
}

/**
 * On Debian, the program that creates the sandbox has a package of its own. On other systems, only their settings can
 * prevent a sandbox.
 */
function missingSandbox(browserPath: string): DesktopMissingError {
  // Both conditions are needed: a Chromium at another path gets the general advice even where
  // apt-get exists.
  const isDebian = browserPath === "/usr/bin/chromium" && findProgram("apt-get");
  return new DesktopMissingError({
    english:
      `The browser ${browserPath} cannot protect this computer, since the system lets it make no sandbox. ` +
      (isDebian
        ? "What it needs is installed with: apt-get install chromium-sandbox"
        : "Allow it user namespaces, or install Chrome or Edge from the package of its maker"),
    chinese:
      `浏览器 ${browserPath} 无法启动：系统不允许它创建用于保护电脑的沙箱。` +
      (isDebian
        ? "安装所需组件：apt-get install chromium-sandbox"
        : "请允许它使用用户命名空间，或用官方安装包安装 Chrome 或 Edge"),
  });
}
