/*
 * Draws the left column at the width held in the workbench store, with a handle beside it that
 * sends a new width back there.
 */
import type { ReactNode } from "react";
import { resizeSidebar, SIDEBAR_MAX_WIDTH, SIDEBAR_MIN_WIDTH, useWorkbenchStore } from "../state/workbench-store.ts";
import { useText } from "../texts/index.ts";
import { ResizeHandle } from "./resize-handle.tsx";

/** The left column. Its content is not drawn again while the user moves its edge. */
export function SidePanel({ children }: { children: ReactNode }) {
  const t = useText();
  // A new width renders this component again, but children is still the same element, which lets
  // React skip it.
  const width = useWorkbenchStore((state) => state.sidebarWidth);
  return (
    <>
      <aside className="side-panel" style={{ width }}>
        {children}
      </aside>
      <ResizeHandle
        orientation="vertical"
        label={t("app.resizeSidebar")}
        value={width}
        min={SIDEBAR_MIN_WIDTH}
        max={SIDEBAR_MAX_WIDTH}
        onDrag={resizeSidebar}
        onStep={(change) => resizeSidebar(width + change)}
      />
    </>
  );
}
