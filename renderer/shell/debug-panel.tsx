import { X } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { Button } from "../kit/button.tsx";
import { formatTime } from "../kit/format.ts";
import { Switch } from "../kit/switch.tsx";
import { TextInput } from "../kit/text-input.tsx";
import { clearDebugLogs, useDebugLogs } from "../state/page-log.ts";
import { useWorkbenchStore } from "../state/workbench-store.ts";
import { useText } from "../texts/index.ts";
import "./debug-panel.css";

/** The page's debug log, over the lower part of the workbench. */
export function DebugPanel() {
  const t = useText();
  const entries = useDebugLogs();
  const [filter, setFilter] = useState("");
  const [followsEnd, setFollowsEnd] = useState(true);
  const list = useRef<HTMLOListElement>(null);
  const wanted = filter.toLowerCase();
  const shown = entries.filter(({ source, message }) => `${source} ${message}`.toLowerCase().includes(wanted));

  // biome-ignore lint/correctness/useExhaustiveDependencies: every new list moves the end
  useLayoutEffect(() => {
    if (followsEnd && list.current) list.current.scrollTop = list.current.scrollHeight;
  }, [followsEnd, shown]);

  return (
    <section className="debug-panel" aria-label={t("debug.title")}>
      <header className="debug-panel__tools">
        <strong>{t("debug.title")}</strong>
        <span className="debug-panel__count">{t("debug.count", { count: shown.length })}</span>
        <Switch checked={followsEnd} onChange={setFollowsEnd} label={t("debug.autoScroll")} />
        <Button size="compact" onClick={clearDebugLogs}>
          {t("debug.clear")}
        </Button>
        <TextInput
          density="compact"
          className="debug-panel__filter"
          placeholder={t("debug.filter")}
          aria-label={t("debug.filter")}
          value={filter}
          onChange={(event) => setFilter(event.target.value)}
        />
        <Button
          iconOnly
          size="compact"
          icon={<X aria-hidden="true" />}
          tooltip={t("toolbar.close")}
          aria-label={t("toolbar.close")}
          onClick={() => useWorkbenchStore.setState({ debugVisible: false })}
        />
      </header>
      <ol ref={list} className="debug-panel__list">
        {shown.map(({ time, source, message }, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: entries have no identity beyond their place
          <li key={place}>
            <time>{formatTime(time)}</time> <b>{source}</b> {message}
          </li>
        ))}
      </ol>
    </section>
  );
}
