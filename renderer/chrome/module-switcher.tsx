/*
 * Draws a small map of the panes in which pressing a cell shows or hides its pane. The cells' ids
 * tie the parts together: they look up the name and shortcut in one table and the pane's state and
 * toggle in another. One tooltip serves the whole group and names the cell under the pointer or
 * with the focus.
 */
import { type CSSProperties, memo, useState } from "react";
import { joinClasses } from "../kit/join-classes.ts";
import { Tooltip } from "../kit/tooltip/tooltip.tsx";
import { useAppStore } from "../state/app-store.ts";
import { useText } from "../texts/index.ts";
import "./module-switcher.css";

/** The panes of the workbench in small, in pixels inside a box of 36 × 28. */
const MODULE_SWITCHER_CELLS = [
  { id: "sidebar", x: 0, y: 0, w: 12, h: 24 },
  { id: "terminal", x: 12, y: 0, w: 24, h: 12 },
  { id: "sftp", x: 12, y: 12, w: 24, h: 12 },
] as const;

/**
 * Taken from the cells, so that a cell added without its info or its pane is a type error.
 */
type CellId = (typeof MODULE_SWITCHER_CELLS)[number]["id"];

const MODULE_SWITCHER_INFO = {
  sidebar: { name: "app.nameSidebar", shortcut: "Alt+←" },
  terminal: { name: "app.nameTerminal", shortcut: "Alt+↑" },
  sftp: { name: "app.nameFileManager", shortcut: "Alt+↓" },
} as const;

/** Shows and hides the panes. */
export const ModuleSwitcher = memo(function ModuleSwitcher() {
  const t = useText();
  const [hovered, setHovered] = useState<CellId | null>(null);
  const sidebarVisible = useAppStore((state) => state.sidebarVisible);
  const terminalVisible = useAppStore((state) => state.terminalVisible);
  const sftpPanelVisible = useAppStore((state) => state.sftpPanelVisible);
  const { toggleSidebar, toggleTerminal, toggleSftpPanel } = useAppStore.getState();
  const panes = {
    sidebar: { isShown: sidebarVisible, toggle: toggleSidebar },
    terminal: { isShown: terminalVisible, toggle: toggleTerminal },
    sftp: { isShown: sftpPanelVisible, toggle: toggleSftpPanel },
  };

  // With no cell hovered or focused this is null, and the tooltip falls back to the group's title
  // and the keys of all panes.
  const info = hovered && MODULE_SWITCHER_INFO[hovered];
  return (
    <Tooltip content={t(info?.name ?? "moduleSwitcher.title")} shortcut={info?.shortcut ?? "Alt+←↑↓"}>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is laid out by rules of its own */}
      <div
        role="group"
        aria-label={t("moduleSwitcher.title")}
        className="module-switcher"
        onPointerLeave={() => setHovered(null)}
      >
        {MODULE_SWITCHER_CELLS.map(({ id, x, y, w, h }) => {
          const { isShown, toggle } = panes[id];
          const name = t(MODULE_SWITCHER_INFO[id].name);
          // Neighbours share the line between them.
          const [left, top] = [Math.max(0, x - 1), Math.max(0, y - 1)];
          // Left and top move back by one pixel while the right and bottom edges stay. The sftp
          // cell at 12, 12 gets left 11 and top 11, hence a width of 36 - 11 = 25 and a height of
          // 24 - 11 = 13, and so covers the last line of its neighbours. The 2 added to the top
          // centres the 24 pixels of the cells in the box's 28. Cells at 0 have no neighbour on
          // that side and stay put.
          const place: CSSProperties = { left, top: top + 2, width: x + w - left, height: y + h - top };
          return (
            <button
              key={id}
              type="button"
              className={joinClasses("module-switcher__cell", isShown && "is-on")}
              style={place}
              aria-pressed={isShown}
              aria-label={isShown ? t("moduleSwitcher.stateOn", { name }) : t("moduleSwitcher.stateOff", { name })}
              onClick={toggle}
              onPointerEnter={() => setHovered(id)}
              onPointerLeave={() => setHovered(null)}
              onFocus={() => setHovered(id)}
              onBlur={() => setHovered(null)}
            />
          );
        })}
      </div>
    </Tooltip>
  );
});
