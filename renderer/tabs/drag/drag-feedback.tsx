import { ArrowLeftRight, SquareArrowOutUpRight } from "lucide-react";
import { joinClasses } from "../../kit/join-classes.ts";
import { useText } from "../../texts/index.ts";
import { useTabDrag } from "./drag-state.ts";
import "./drag-feedback.css";

const TAB_DRAG_GUIDE_STEPS = [
  {
    id: "reorder",
    Icon: ArrowLeftRight,
    labelKey: "tabBar.dragStepReorderLabel",
    descKey: "tabBar.dragStepReorderDesc",
  },
  {
    id: "new-window",
    Icon: SquareArrowOutUpRight,
    labelKey: "tabBar.dragStepNewWindowLabel",
    descKey: "tabBar.dragStepNewWindowDesc",
  },
] as const;

/** Tells the user what happens when he drops the tab here. */
export function DragGuide() {
  const t = useText();
  const activeStep = useTabDrag(
    ({ draggedTabId, isOutside }) => draggedTabId && (isOutside ? "new-window" : "reorder"),
  );
  if (!activeStep) return null;
  return (
    <div className="tab-drag-guide" role="status">
      <h2>{t("tabBar.dragGuideTitle")}</h2>
      <p>{t("tabBar.dragGuideSubtitle")}</p>
      {TAB_DRAG_GUIDE_STEPS.map(({ id, Icon, labelKey, descKey }) => (
        <div key={id} className={joinClasses("tab-drag-guide__step", id === activeStep && "is-active")}>
          <Icon aria-hidden="true" />
          <strong>{t(labelKey)}</strong>
          <p>{t(descKey)}</p>
        </div>
      ))}
    </div>
  );
}

export function DropMarker() {
  const place = useTabDrag(({ marker }) => marker);
  return place && <div className="tab-drop-marker" style={place} />;
}

/** Above the first tab, while a tab of another window is over the list. */
export function MergeBubble() {
  const t = useText();
  const anchor = useTabDrag(({ mergeAnchor }) => mergeAnchor);
  if (!anchor) return null;
  const top = `max(var(--space-8), ${anchor.top}px - var(--control-compact) - var(--space-8))`;
  return (
    <div className="tab-merge-bubble" role="status" style={{ top, left: `max(var(--space-8), ${anchor.left}px)` }}>
      {t("tabBar.dropToInsert")}
    </div>
  );
}
