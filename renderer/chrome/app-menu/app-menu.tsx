import { Settings } from "lucide-react";
import { memo, useState } from "react";
import { Button } from "../../kit/button.tsx";
import { joinClasses } from "../../kit/join-classes.ts";
import { useText } from "../../texts/index.ts";
import { AppMenu } from "./menu.tsx";
import "./app-menu.css";

/** The gear of the status bar and the application's menu above it. */
export const AppMenuButton = memo(function AppMenuButton() {
  const t = useText();
  // The preview of a pane resizes the status bar. Were the menu to follow, its entry would move from under the pointer.
  const [openWidth, setOpenWidth] = useState<number | null>(null);
  const isOpen = openWidth !== null;
  const name = t("appMenu.trigger");
  return (
    <div className="app-menu">
      <Button
        unstyled
        className={joinClasses("app-menu__trigger", isOpen && "is-open")}
        icon={<Settings aria-hidden="true" />}
        title={name}
        aria-label={name}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={({ currentTarget }) => setOpenWidth(currentTarget.offsetWidth)}
      />
      {isOpen && <AppMenu width={openWidth} onClose={() => setOpenWidth(null)} />}
    </div>
  );
});
