import { WebglAddon } from "@xterm/addon-webgl";
import type { Terminal } from "@xterm/xterm";
import { logFailure } from "../state/page-log.ts";

/** Adapters that are emulated in software. They are slower than the page's own drawing. */
const SOFTWARE_ADAPTERS = /SwiftShader|llvmpipe|softpipe|Basic Render/i;

export const graphics = detectGraphics();

/** What this window can draw with. */
function detectGraphics(): { description: string; isAdapter: boolean } {
  try {
    const canvas = document.createElement("canvas");
    const webgl2 = canvas.getContext("webgl2");
    const context = webgl2 ?? canvas.getContext("webgl");
    if (!context) return { description: "WebGL: unavailable", isAdapter: false };
    const info = context.getExtension("WEBGL_debug_renderer_info");
    const name: string = info ? context.getParameter(info.UNMASKED_RENDERER_WEBGL) : "";
    // The browser allows a page only a few contexts, which the terminals need.
    context.getExtension("WEBGL_lose_context")?.loseContext();
    return {
      description: `${webgl2 ? "WebGL2" : "WebGL1"}: ${name || "available"}`,
      isAdapter: Boolean(webgl2) && !SOFTWARE_ADAPTERS.test(name),
    };
  } catch {
    return { description: "WebGL: detection failed", isAdapter: false };
  }
}

/**
 * Lets the graphics adapter draw an open terminal, which joins the lines of frames and bars across its rows. The widths
 * of its columns differ a little from those of the page's own drawing, so `onChanged` has to fit the terminal again.
 */
export function createGraphicsSwitch(terminal: Terminal, onChanged: () => void): (isWanted: boolean) => void {
  let addon: WebglAddon | undefined;

  function turnOff(): void {
    addon?.dispose();
    addon = undefined;
  }

  function turnOn(): void {
    try {
      addon = new WebglAddon();
      // The browser keeps a handful of terminals on the adapter and drops the one longest not shown.
      addon.onContextLoss(() => {
        turnOff();
        onChanged();
      });
      terminal.loadAddon(addon);
    } catch (error) {
      logFailure("terminal", error);
      turnOff();
    }
  }

  return (isWanted) => {
    if (!terminal.element || !graphics.isAdapter || isWanted === Boolean(addon)) return;
    if (isWanted) turnOn();
    else turnOff();
    onChanged();
  };
}
