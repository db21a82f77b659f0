import { CircleX, Folder, Plus } from "lucide-react";
import { type MouseEvent, useCallback, useEffect, useState } from "react";
import { joinClasses } from "../kit/join-classes.ts";
import { useConfirm } from "../kit/question/use-confirm.tsx";
import { usePrompt } from "../kit/question/use-prompt.tsx";
import { WorkbenchIconButton, WorkbenchTabList } from "../kit/workbench-controls.tsx";
import { useConnectionStore } from "../state/connection-store.ts";
import { openDialog } from "../state/open-dialog.ts";
import type { TabEntry } from "../state/tabs.ts";
import { useText } from "../texts/index.ts";
import { requestCloseTab, requestCloseTabs } from "./close-tabs.ts";
import { DragGuide, DropMarker, MergeBubble } from "./drag/drag-feedback.tsx";
import {
  followTabDrags,
  handleTabsAreaDragLeave,
  handleTabsAreaDragOver,
  handleTabsAreaDrop,
} from "./drag/drag-handlers.ts";
import { useTabDrag } from "./drag/drag-state.ts";
import { keepMarkerUnderPointer } from "./drag/drop-marker.ts";
import { useHoverSwitch } from "./hover-switch.ts";
import { TabItem } from "./tab-item.tsx";
import { TabMenu, type TabMenuPlace } from "./tab-menu.tsx";
import "./tab-bar.css";

/** The tabs of a window, above what the active one shows. */
export function TabBar() {
  const t = useText();
  const tabs = useConnectionStore((state) => state.tabs);
  const activeTabId = useConnectionStore((state) => state.activeTabId);
  const addEmptyTab = useConnectionStore((state) => state.addEmptyTab);
  const { confirm, dialog: confirmation } = useConfirm();
  const { prompt, dialog: promptDialog } = usePrompt();
  const hoverSwitch = useHoverSwitch();
  const [menu, setMenu] = useState<TabMenuPlace | null>(null);
  const closeTab = useCallback((tabId: string) => void requestCloseTab(tabId, confirm), [confirm]);
  const openMenu = useCallback((event: MouseEvent, tab: TabEntry) => {
    event.preventDefault();
    setMenu({ x: event.clientX, y: event.clientY, tab });
  }, []);

  const dragLook = useTabDrag(({ draggedTabId, isOutside, mergeAnchor }) =>
    mergeAnchor ? "is-merge-target" : draggedTabId && (isOutside ? "is-drag-outside" : "is-drag-source"),
  );
  useEffect(followTabDrags, []);

  const closeAll = () =>
    requestCloseTabs(
      useConnectionStore.getState().tabs.map(({ id }) => id),
      confirm,
    );
  const hasSeveral = tabs.length > 1;
  return (
    <>
      <WorkbenchTabList
        className={joinClasses("tab-bar", dragLook)}
        aria-label={t("tabBar.terminalTabs")}
        onDragEnter={handleTabsAreaDragOver}
        onDragOver={handleTabsAreaDragOver}
        onDragLeave={handleTabsAreaDragLeave}
        onDrop={handleTabsAreaDrop}
        onScroll={keepMarkerUnderPointer}
      >
        <div className="tab-bar__manager">
          <WorkbenchIconButton
            icon={<Folder aria-hidden="true" />}
            tooltip={t("appMenu.connectionManager")}
            aria-label={t("appMenu.connectionManager")}
            onClick={() => openDialog("connection-manager")}
          />
        </div>
        {tabs.map((tab, index) => (
          <TabItem
            key={tab.id}
            tab={tab}
            index={index}
            isActive={tab.id === activeTabId}
            canClose={hasSeveral || tab.kind === "session"}
            hoverSwitch={hoverSwitch}
            onClose={closeTab}
            onOpenMenu={openMenu}
          />
        ))}
        <div className="tab-bar__actions">
          <WorkbenchIconButton
            icon={<Plus aria-hidden="true" />}
            tooltip={t("tabBar.newTab")}
            aria-label={t("tabBar.newTab")}
            onClick={addEmptyTab}
          />
          {hasSeveral && (
            <WorkbenchIconButton
              icon={<CircleX aria-hidden="true" />}
              tooltip={t("tabBar.closeAllTabs")}
              aria-label={t("tabBar.closeAllTabs")}
              onClick={closeAll}
            />
          )}
        </div>
        <DropMarker />
      </WorkbenchTabList>
      <DragGuide />
      <MergeBubble />
      {menu && <TabMenu {...menu} confirm={confirm} prompt={prompt} onClose={() => setMenu(null)} />}
      {confirmation}
      {promptDialog}
    </>
  );
}
