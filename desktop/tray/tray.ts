/*
 * Chooses how the tray icon is shown on the current system. Windows and macOS run a script in a
 * child process, which gets the icon and labels through environment variables and reports clicks
 * as lines on its output. Other systems use the D-Bus item from `notifier-item.ts`. Failures while
 * starting either one end in `createTray`, which turns them into a log message and null, so the
 * application runs on without an icon.
 */
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { powershell } from "../powershell.ts";
import type { Tray, TrayOptions } from "../types.ts";

/** Shows the icon with its menu. Returns null and logs the reason if the system has no place for tray icons. */
export async function createTray(options: TrayOptions, log: (message: string) => void): Promise<Tray | null> {
  // The `await` in each `return` matters: without it, a rejected promise would leave the function
  // past the `catch`, and the caller would get an error instead of null.
  try {
    if (process.platform === "win32" || process.platform === "darwin") return await runTrayProgram(options);
    // Loaded only here, so Windows and macOS never load the D-Bus library, and a failure to load
    // it is logged like any other.
    const { createNotifierItem } = await import("./notifier-item.ts");
    return await createNotifierItem(options, log);
  } catch (error) {
    log(`No tray icon: ${(error as Error).message}`);
    return null;
  }
}

/**
 * On these systems, Node.js cannot show a tray icon, so a small script does it. It prints the number of each menu entry
 * that is chosen, and "open" for a double click. It ends by itself if the application was killed.
 */
const TRAY_SCRIPTS = {
  win32: powershell(`
    Add-Type -AssemblyName System.Windows.Forms, System.Drawing;
    $icon = New-Object Windows.Forms.NotifyIcon;
    $icon.Icon = [Drawing.Icon]::FromHandle((New-Object Drawing.Bitmap $env:TRAY_ICON).GetHicon());
    $icon.Text = $env:TRAY_TOOLTIP;
    $icon.ContextMenuStrip = New-Object Windows.Forms.ContextMenuStrip;
    $number = 0;
    foreach ($label in $env:TRAY_LABELS -split '\\n') {
      $item = $icon.ContextMenuStrip.Items.Add($label);
      $item.Tag = $number++;
      $item.add_Click({ [Console]::WriteLine($this.Tag) });
    }
    $icon.add_MouseDoubleClick({ [Console]::WriteLine('open') });
    $icon.Visible = $true;
    $timer = New-Object Windows.Forms.Timer -Property @{ Interval = 2000 };
    $timer.add_Tick({
      if (-not (Get-Process -Id $env:TRAY_OWNER -ErrorAction SilentlyContinue)) {
        $icon.Visible = $false; [Windows.Forms.Application]::Exit();
      }
    });
    $timer.Start();
    [Windows.Forms.Application]::Run()`),
  darwin: {
    program: "osascript",
    args: [
      "-l",
      "JavaScript",
      "-e",
      `ObjC.import("Cocoa");
      ObjC.import("unistd");
      const word = (name) => ObjC.unwrap($.NSProcessInfo.processInfo.environment.objectForKey(name));
      const say = (text) => $.NSFileHandle.fileHandleWithStandardOutput.writeData($(text + "\\n").dataUsingEncoding(4));
      ObjC.registerSubclass({ name: "TrayMenu", methods: {
        "choose:": { types: ["void", ["id"]], implementation: (item) => say(String(item.tag)) },
        "look:": { types: ["void", ["id"]], implementation: () => {
          if ($.getppid() === 1) $.NSApp.terminate(null);
        } },
      } });
      const target = $.TrayMenu.alloc.init;
      $.NSApplication.sharedApplication.setActivationPolicy($.NSApplicationActivationPolicyAccessory);
      const entry = $.NSStatusBar.systemStatusBar.statusItemWithLength(-1);
      const image = $.NSImage.alloc.initWithContentsOfFile(word("TRAY_ICON"));
      image.setSize($.NSMakeSize(16, 16));
      entry.button.image = image;
      entry.button.toolTip = word("TRAY_TOOLTIP");
      entry.menu = $.NSMenu.alloc.init;
      word("TRAY_LABELS").split("\\n").forEach((label, index) => {
        if (label === "-") return entry.menu.addItem($.NSMenuItem.separatorItem);
        const item = entry.menu.addItemWithTitleActionKeyEquivalent(label, "choose:", "");
        item.target = target;
        item.tag = index;
      });
      $.NSTimer.scheduledTimerWithTimeIntervalTargetSelectorUserInfoRepeats(2, target, "look:", null, true);
      $.NSApp.run;`,
    ],
  },
};

/**
 * Starts the script for this platform and turns its output lines into callbacks. The promise
 * settles when the process has started or failed to start, which says nothing yet about whether
 * the icon is visible.
 */
function runTrayProgram({ iconPath, tooltip, items, onDoubleClick }: TrayOptions): Promise<Tray> {
  // The cast holds because `createTray` calls this only on the two platforms that have a script.
  const { program, args } = TRAY_SCRIPTS[process.platform as keyof typeof TRAY_SCRIPTS];
  // Values passed this way need no quoting inside the script. The labels are joined by line
  // breaks, so a label must not contain one: it would be split in two and shift the numbers of the
  // entries after it.
  const env = {
    ...process.env,
    TRAY_ICON: iconPath,
    TRAY_TOOLTIP: tooltip,
    TRAY_LABELS: items.map((item) => (item === "separator" ? "-" : item.label)).join("\n"),
    TRAY_OWNER: String(process.pid),
  };
  const child = spawn(program, args, { stdio: ["ignore", "pipe", "ignore"], env, windowsHide: true });
  // A line is an index into `items`, counted from 0 with separators included. With the entries
  // "Show", separator, "Quit", the line "2" runs the click of "Quit". "open" becomes `NaN` as a
  // number and so finds no entry.
  createInterface(child.stdout).on("line", (line) => {
    const item = items[Number(line)];
    if (line === "open") onDoubleClick();
    else if (item && item !== "separator") item.onClick();
  });
  return new Promise((resolve, reject) => {
    // Before the start, an error rejects and reaches the log through `createTray`. Later the
    // promise is settled and the call has no effect, but the listener still keeps an "error" event
    // from ending the application.
    child.on("error", reject);
    child.on("spawn", () => resolve({ destroy: () => void child.kill() }));
  });
}
