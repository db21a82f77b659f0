import { Settings } from "lucide-react";
import { memo, useRef, useState } from "react";
import { Button } from "../../kit/button.tsx";
import { joinClasses } from "../../kit/join-classes.ts";
import { useText } from "../../texts/index.ts";
import { AppMenu } from "./menu.tsx";
import "./app-menu.css";

/** The gear of the status bar and the application's menu above it. */
export const AppMenuButton = memo(function AppMenuButton() {
  const t = useText();
  const [isOpen, setIsOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  /** What had the focus when the menu was opened; it gets the focus back. */
  const previousFocus = useRef<HTMLElement | null>(null);
  const name = t("appMenu.trigger");
  const open = () => {
    const focused = document.activeElement as HTMLElement | null;
    previousFocus.current = focused === document.body ? null : focused;
    setIsOpen(true);
  };
  return (
    <div className="app-menu">
      <Button
        unstyled
        ref={trigger}
        className={joinClasses("app-menu__trigger", isOpen && "is-open")}
        icon={<Settings aria-hidden="true" />}
        title={name}
        aria-label={name}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={open}
      />
      {isOpen && <AppMenu trigger={trigger} previousFocus={previousFocus} onClose={() => setIsOpen(false)} />}
    </div>
  );
});
