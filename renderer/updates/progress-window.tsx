/*
 * Renders an installation from one progress record, which is null until the first arrives.
 * followInstaller delivers the records and receives the function that closes the window. Title,
 * status, percentage and footer are all derived from the latest record, so no second state can
 * disagree with it. Beside that, an observer on the root element tells the updater how high the
 * content is.
 */
import { useEffect, useState } from "react";
import type { UpdateProgressRecord } from "../../bridge/records/services.ts";
import { Button } from "../kit/button.tsx";
import { joinClasses } from "../kit/join-classes.ts";
import { type PlainTextKey, t } from "../texts/index.ts";
import { friendlyUpdateFailureReason } from "./failure-reason.ts";
import { followInstaller } from "./follow-installer.ts";
import { ProgressBar } from "./progress-bar.tsx";
import "./progress-window.css";

/**
 * Partial because describeStatus answers "failed" and "done" before it looks here.
 */
const PHASE_LABELS: Partial<Record<UpdateProgressRecord["phase"], PlainTextKey>> = {
  "waiting-exit": "updateMonitor.waitingExit",
  extracting: "updateMonitor.extracting",
  "backing-up": "updateMonitor.backingUp",
  replacing: "updateMonitor.replacing",
  launching: "updateMonitor.launching",
};

const close = () => window.close();

/** All that a window shows while the installer works. It runs without the workbench, and keeps its language. */
export function UpdateMonitorWindow() {
  const [record, setRecord] = useState<UpdateProgressRecord | null>(null);
  // The empty list starts this once per mount, and React runs the function that followInstaller
  // returns as the cleanup.
  useEffect(() => followInstaller(setRecord, close), []);
  const hasFailed = record?.phase === "failed";
  const isDone = record?.phase === "done";
  const title = hasFailed
    ? t("updateMonitor.titleFailed")
    : isDone
      ? t("updateMonitor.titleDone")
      : t("updateMonitor.title");
  // ProgressBar expects a whole number from 0 to 100: no record gives 0, 45.6 gives 46, and 104
  // gives 100.
  const percent = Math.min(100, Math.max(0, Math.round(record?.percent ?? 0)));
  return (
    <main ref={reportHeight} className="update-monitor">
      <header className="update-monitor__row">
        <h1>{title}</h1>
        {record?.targetVersion && <span className="update-monitor__version">v{record.targetVersion}</span>}
      </header>
      <ProgressBar percent={percent} label={title} hasFailed={hasFailed} />
      <div className="update-monitor__row">
        <p role="status" className={joinClasses("update-monitor__status", hasFailed && "is-error")}>
          {describeStatus(record)}
        </p>
        <span>{hasFailed ? "-" : `${percent}%`}</span>
      </div>
      {hasFailed && (
        <footer className="update-monitor__foot">
          <p>{t("updateMonitor.failedHint")}</p>
          <Button variant="secondary" autoFocus onClick={close}>
            {t("updateMonitor.close")}
          </Button>
        </footer>
      )}
      {!hasFailed && !isDone && <footer className="update-monitor__foot">{t("updateMonitor.runningHint")}</footer>}
    </main>
  );
}

function describeStatus(record: UpdateProgressRecord | null): string {
  if (!record) return t("updateMonitor.starting");
  if (record.phase === "failed") return friendlyUpdateFailureReason(record.reason);
  if (record.phase === "done") return t("updateMonitor.done");
  const label = PHASE_LABELS[record.phase];
  // The record's own message goes before the label of its phase, and a phase with neither leaves
  // the status empty.
  return record.message || (label ? t(label) : "");
}

/** The window is as high as what it shows. */
function reportHeight(content: HTMLElement): () => void {
  // This ref callback is defined outside the component, so its identity is stable and a new render
  // does not replace the observer.
  const observer = new ResizeObserver(() => {
    // Rounded up so that a height of 120.2 gets 121 pixels and the last line is not cut.
    const height = Math.ceil(content.getBoundingClientRect().height);
    if (height > 0) window.zyravik.updater.setMonitorHeight(height);
  });
  observer.observe(content);
  return () => observer.disconnect();
}
