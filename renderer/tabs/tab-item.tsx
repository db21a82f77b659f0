import { Pin, X } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, memo, useEffect, useRef } from "react";
import { Button } from "../kit/button.tsx";
import { joinClasses } from "../kit/join-classes.ts";
import { useAppStore } from "../state/app-store.ts";
import { isDarkColor, opaqueColor } from "../state/colors.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import type { SessionEntry } from "../state/sessions.ts";
import type { TabEntry } from "../state/tabs.ts";
import { terminalInstanceMap } from "../terminal/terminal-cache.ts";
import { effectiveScheme } from "../terminal/widget-options.ts";
import { useText } from "../texts/index.ts";
import type { PlainTextKey } from "../texts/keys.ts";
import { handleDragEnd, handleDragStart } from "./drag/drag-handlers.ts";
import { isDraggingActive, useTabDrag } from "./drag/drag-state.ts";
import type { HoverSwitch } from "./hover-switch.ts";
import { focusRelativeTab, moveTabByOffset } from "./tab-moves.ts";

interface TabItemProps {
  tab: TabEntry;
  /** Its place in the bar, from 0. */
  index: number;
  isActive: boolean;
  canClose: boolean;
  hoverSwitch: HoverSwitch;
  onClose(tabId: string): void;
  onOpenMenu(event: MouseEvent, tab: TabEntry): void;
}

/** One tab of the bar. It is drawn again only for a change of its own, or of its session's status. */
export const TabItem = memo(function TabItem(props: TabItemProps) {
  const { tab, index, isActive, canClose, hoverSwitch, onClose, onOpenMenu } = props;
  const t = useText();
  const element = useRef<HTMLDivElement>(null);
  const sessionId = tab.kind === "session" ? tab.sessionId : undefined;
  const status = useConnectionStore(({ sessions }) => sessions.get(sessionId ?? "")?.status);
  const screenColor = useAppStore((state) => (isActive && sessionId ? effectiveScheme(state)?.background : undefined));
  const isDragging = useTabDrag((drag) => drag.draggedTabId === tab.id || drag.detachingTabIds.has(tab.id));
  const title = tab.kind === "session" ? tab.title : t("app.newTab");
  const closeName = t("tabBar.closeTab");

  useEffect(() => {
    if (!isActive) return;
    // With the next frame: at once, it would cost one more layout of the whole window.
    const frame = requestAnimationFrame(() => element.current?.scrollIntoView({ block: "nearest" }));
    return () => cancelAnimationFrame(frame);
  }, [isActive]);

  function activate(): void {
    hoverSwitch.cancel();
    if (isDraggingActive()) return;
    useConnectionStore.getState().setActiveTab(tab.id);
    // A click on a tab that is already shown also moves the focus to its terminal.
    if (sessionId) terminalInstanceMap.get(sessionId)?.widget.focus();
  }

  function handleKey(event: KeyboardEvent): void {
    const offset = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!offset || event.target !== element.current) return;
    event.preventDefault();
    if (event.altKey) moveTabByOffset(index, offset);
    else focusRelativeTab(index, offset);
  }

  return (
    <div
      ref={element}
      role="tab"
      aria-selected={isActive}
      aria-label={title}
      tabIndex={isActive ? 0 : -1}
      className={joinClasses("tab", isActive && "is-active", isDragging && "is-dragging")}
      style={{ backgroundColor: screenColor }}
      data-theme={screenColor && (isDarkColor(opaqueColor(screenColor)) ? "dark" : "light")}
      data-tab-index={index}
      data-tab-id={tab.id}
      aria-keyshortcuts="Alt+ArrowLeft Alt+ArrowRight"
      draggable
      onDragStart={(event) => {
        hoverSwitch.cancel();
        handleDragStart(event, tab);
      }}
      onDragEnd={handleDragEnd}
      onClick={activate}
      onKeyDown={handleKey}
      onPointerEnter={(event) => isDraggingActive() || hoverSwitch.enter(event, tab.id)}
      onPointerLeave={hoverSwitch.cancel}
      onContextMenu={(event) => onOpenMenu(event, tab)}
    >
      {tab.kind === "session" && <StatusDot status={status} />}
      <span className="tab__number">{index + 1}</span>
      <span className="tab__title" data-tooltip-overflow>
        {title}
      </span>
      {tab.kind === "session" && tab.pinned && <Pin className="tab__pin" role="img" aria-label={t("tabBar.pinned")} />}
      {canClose && (
        <Button
          iconOnly
          size="compact"
          className="tab__close"
          icon={<X aria-hidden="true" />}
          tooltip={closeName}
          aria-label={closeName}
          tabIndex={isActive ? 0 : -1}
          // Hovering the close button must not switch tabs.
          onPointerEnter={hoverSwitch.cancel}
          onClick={(event) => {
            event.stopPropagation();
            onClose(tab.id);
          }}
        />
      )}
    </div>
  );
});

const STATUSES: Record<SessionEntry["status"], { look: string; name: PlainTextKey }> = {
  connected: { look: "is-connected", name: "tabBar.statusConnected" },
  connecting: { look: "is-connecting", name: "tabBar.statusConnecting" },
  disconnected: { look: "is-disconnected", name: "tabBar.statusDisconnected" },
  error: { look: "is-disconnected", name: "tabBar.statusDisconnected" },
};

function StatusDot({ status }: { status?: SessionEntry["status"] }) {
  const t = useText();
  const { look, name } = status ? STATUSES[status] : { look: undefined, name: "tabBar.statusNotConnected" as const };
  return <span className={joinClasses("tab__status", look)} role="img" aria-label={t(name)} />;
}
