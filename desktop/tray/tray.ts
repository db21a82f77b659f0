import type { Tray, TrayOptions } from "../types.ts";

export async function createTray(_options: TrayOptions, log: (message: string) => void): Promise<Tray | null> {
  log("no tray yet");
  return null;
}
