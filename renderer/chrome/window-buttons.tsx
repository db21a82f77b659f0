import { useEffect, useState, useSyncExternalStore } from "react";
import { Button } from "../kit/button.tsx";
import { useText } from "../texts/index.ts";
import { watchWindowSize } from "./watch-window-size.ts";

/** The window's own buttons, where the system gives it none: in full screen and on desktops without window frames. */
export function WindowButtons() {
  return useSyncExternalStore(watchWindowSize, isFrameless) && <Buttons />;
}

function isFrameless(): boolean {
  return window.innerWidth >= window.outerWidth && window.innerHeight >= window.outerHeight;
}

function Buttons() {
  const t = useText();
  const isMaximized = useMaximized();
  const { minimize, maximize, close } = window.zyravik.window;
  return (
    <div className="window-buttons">
      <WindowButton glyph="minimize" name={t("toolbar.minimize")} onClick={minimize} />
      <WindowButton
        glyph={isMaximized ? "restore" : "maximize"}
        name={isMaximized ? t("toolbar.restore") : t("toolbar.maximize")}
        onClick={maximize}
      />
      <WindowButton glyph="close" name={t("toolbar.close")} onClick={close} />
    </div>
  );
}

interface WindowButtonProps {
  glyph: WindowGlyph;
  name: string;
  onClick(): Promise<void>;
}

function WindowButton({ glyph, name, onClick }: WindowButtonProps) {
  return (
    <Button
      iconOnly
      className="window-control-btn"
      icon={<WindowChromeIcon name={glyph} />}
      tooltip={name}
      aria-label={name}
      onClick={() => void onClick()}
    />
  );
}

/** Whether the window is maximised; every window is notified of its own changes. */
function useMaximized(): boolean {
  const [isMaximized, setIsMaximized] = useState(false);
  useEffect(() => {
    const { isMaximized: read, onMaximizeStateChange } = window.zyravik.window;
    const stop = onMaximizeStateChange(setIsMaximized);
    // If this fails, the next change of the window corrects the value.
    read().then(setIsMaximized, () => {});
    return stop;
  }, []);
  return isMaximized;
}

type WindowGlyph = "minimize" | "maximize" | "restore" | "close";

const GLYPHS: Record<WindowGlyph, string> = {
  minimize: "M1.5 8.5H10.5",
  maximize: "M1.5 1.5H10.5V10.5H1.5Z",
  restore: "M1.5 3.5H8.5V10.5H1.5Z M3.5 1.5H10.5V8.5",
  close: "M2 2L10 10 M10 2L2 10",
};

function WindowChromeIcon({ name }: { name: WindowGlyph }) {
  return (
    <svg
      width="11"
      height="11"
      viewBox="0 0 12 12"
      fill="none"
      stroke="currentColor"
      strokeWidth="1"
      strokeLinecap="square"
      aria-hidden="true"
    >
      <path d={GLYPHS[name]} />
    </svg>
  );
}
