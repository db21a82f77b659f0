import { Moon, Sun } from "lucide-react";
import { memo, useState } from "react";
import { WorkbenchIconButton } from "../kit/workbench-controls.tsx";
import { useAppStore } from "../state/app-store.ts";
import { useText } from "../texts/index.ts";
import { switchTheme } from "./switch-theme.ts";

export const ThemeToggleButton = memo(function ThemeToggleButton() {
  const t = useText();
  const isDark = useAppStore((state) => state.theme === "dark");
  const [isSwitching, setIsSwitching] = useState(false);
  const name = isDark ? t("themeToggle.light") : t("themeToggle.dark");

  const toggle = async () => {
    setIsSwitching(true);
    await switchTheme(isDark ? "light" : "dark");
    setIsSwitching(false);
  };

  return (
    <WorkbenchIconButton
      className="toolbar-btn"
      icon={isDark ? <Moon aria-hidden="true" /> : <Sun aria-hidden="true" />}
      tooltip={name}
      aria-label={name}
      loading={isSwitching}
      onClick={toggle}
    />
  );
});
