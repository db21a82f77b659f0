import { type RefObject, useLayoutEffect, useState } from "react";
import { settingsLoaded } from "../state/workbench-store.ts";
import { registerSshDataHandler } from "./output.ts";
import type { TerminalScreen } from "./terminal-screen.ts";

/** The terminal of a session in its pane; none until the code that draws terminals has been loaded. */
export function useTerminalScreen(sessionId: string, pane: RefObject<HTMLElement | null>): TerminalScreen | undefined {
  const [screen, setScreen] = useState<TerminalScreen>();
  const [failure, setFailure] = useState<{ error: unknown }>();
  if (failure) throw failure.error;

  useLayoutEffect(() => {
    let isClosed = false;
    let opened: TerminalScreen | undefined;
    // After a reload the tabs are there before the settings, which decide how many columns there are.
    const arriving = Promise.all([loadTerminals(), settingsLoaded()]).then(([{ createTerminalScreen }]) => {
      if (isClosed || !pane.current) return undefined;
      opened = createTerminalScreen(sessionId, pane.current);
      setScreen(opened);
      return opened;
    });
    arriving.catch((error) => setFailure({ error }));
    const unregister = registerSshDataHandler(sessionId, (text) =>
      // Written at once if possible, because the event of the session's end may follow right after its last output.
      opened ? opened.write(text) : arriving.then((screen) => screen?.write(text)),
    );
    return () => {
      isClosed = true;
      unregister();
      opened?.dispose();
      setScreen(undefined);
    };
  }, [sessionId, pane]);

  return screen;
}

/** A terminal measures its characters when it opens, so the font that comes with the program must be there. */
export async function loadTerminals() {
  const fonts = ["", "bold "].map((weight) => document.fonts.load(`${weight}12px "IBM Plex Mono"`));
  const [screens] = await Promise.all([import("./terminal-screen.ts"), Promise.allSettled(fonts)]);
  return screens;
}
