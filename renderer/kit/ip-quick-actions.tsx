import { Activity, Route, Search } from "lucide-react";
import type { MouseEvent, ReactNode } from "react";
import { useText } from "../texts/index.ts";
import { Button } from "./button.tsx";
import "./ip-quick-actions.css";

interface IpQuickActionsProps {
  onLookup?(): void;
  onPing(): void;
  onTrace(): void;
}

/** Small buttons beside an IP address. Their clicks do not reach the row or card around them. */
export function IpQuickActions({ onLookup, onPing, onTrace }: IpQuickActionsProps) {
  const t = useText();
  const action = (name: string, icon: ReactNode, run: () => void) => {
    const click = (event: MouseEvent) => {
      event.stopPropagation();
      run();
    };
    return <Button size="compact" iconOnly icon={icon} tooltip={name} aria-label={name} onClick={click} />;
  };
  return (
    <span role="none" className="ui-ip-actions" onDoubleClick={(event) => event.stopPropagation()}>
      {onLookup && action(t("quickAction.ipLookup"), <Search aria-hidden="true" />, onLookup)}
      {action(t("quickAction.pingMonitor"), <Activity aria-hidden="true" />, onPing)}
      {action(t("quickAction.traceRoute"), <Route aria-hidden="true" />, onTrace)}
    </span>
  );
}
