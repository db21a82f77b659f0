import { lstat } from "node:fs/promises";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { type Command, forThisSystem } from "./by-system.ts";
import { runProgram } from "./run-program.ts";

/**
 * If the system cannot open a file, its program fails within this time. Otherwise it may run until the file is closed.
 */
const OPEN_FAILS_WITHIN_MS = 2000;

export async function trashItem(item: string): Promise<void> {
  await lstat(item); // the package reports success for a missing item
  const { default: trash } = await import("trash");
  await trash(item, { glob: false });
}

/** Fails if no program can open the file. */
export async function openFile(file: string): Promise<void> {
  await lstat(file);
  await openWithSystem(file);
}

export async function openAddress(address: string): Promise<void> {
  await openWithSystem(address);
}

async function openWithSystem(target: string) {
  const { default: open } = await import("open");
  const opener = await open(target);
  const code = await Promise.race([
    new Promise<number | null>((resolve) => opener.once("exit", resolve)),
    setTimeout(OPEN_FAILS_WITHIN_MS, 0, { ref: false }),
  ]);
  if (code) throw new Error(`${path.basename(opener.spawnfile)}: ${code}`);
}

/** Opens the item's folder in the system's file manager, with the item selected where the file manager can do that. */
export async function showInFolder(item: string): Promise<void> {
  // For `dbus-send`, a comma would begin another file.
  const address = pathToFileURL(item).href.replaceAll(",", "%2C");
  const { program, args } = forThisSystem<Command>({
    win32: { program: "explorer.exe", args: [`/select,${path.normalize(item)}`] },
    darwin: { program: "open", args: ["-R", item] },
    linux: {
      program: "dbus-send",
      args: [
        "--session",
        "--print-reply",
        "--dest=org.freedesktop.FileManager1",
        "/org/freedesktop/FileManager1",
        "org.freedesktop.FileManager1.ShowItems",
        `array:string:${address}`,
        "string:",
      ],
    },
  });
  const result = await runProgram(program, args).catch(() => ({ code: 1 }));
  // The Windows program exits with 1 even if it succeeds.
  if (result.code && process.platform !== "win32") await openWithSystem(path.dirname(item));
}
