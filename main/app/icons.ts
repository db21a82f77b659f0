/*
 * Builds the paths of the icons once, when the module is loaded.
 */
import path from "node:path";
import { installation } from "../../desktop/installation.ts";

export const ICONS_DIR = path.join(installation.resourcesDirectory, "icons");
export const APP_ICON = path.join(ICONS_DIR, process.platform === "win32" ? "icon.ico" : "icon.png");
