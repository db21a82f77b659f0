import type { ComponentType, ReactNode } from "react";
import "./content-state.css";

interface ContentStateProps {
  /** An icon component, such as one of the icon set. */
  icon?: ComponentType<{ "aria-hidden"?: "true" }>;
  title: ReactNode;
  detail?: ReactNode;
}

/** What a view shows in place of its content: why there is none, and what to do about it. */
export function ContentState({ icon: Icon, title, detail }: ContentStateProps) {
  return (
    <div className="ui-content-state">
      {Icon && <Icon aria-hidden="true" />}
      <strong className="ui-content-state__title">{title}</strong>
      {detail && <span className="ui-content-state__detail">{detail}</span>}
    </div>
  );
}
