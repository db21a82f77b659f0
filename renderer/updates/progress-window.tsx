import { useEffect, useState } from "react";
import type { UpdateProgressRecord } from "../../bridge/records/services.ts";
import { Button } from "../kit/button.tsx";
import { joinClasses } from "../kit/join-classes.ts";
import { friendlyUpdateFailureReason } from "./failure-reason.ts";
import { followInstaller } from "./follow-installer.ts";
import { ProgressBar } from "./progress-bar.tsx";
import "./progress-window.css";

const PHASE_LABELS: Partial<Record<UpdateProgressRecord["phase"], string>> = {
  "waiting-exit": "正在准备更新",
  extracting: "正在准备更新文件",
  "backing-up": "正在备份当前版本",
  replacing: "正在安装更新",
  launching: "正在启动新版本",
};

const close = () => window.close();

/** All that a window shows while the installer works. It runs without the workbench and its settings, in Chinese. */
export function UpdateMonitorWindow() {
  const [record, setRecord] = useState<UpdateProgressRecord | null>(null);
  useEffect(() => followInstaller(setRecord, close), []);
  const hasFailed = record?.phase === "failed";
  const isDone = record?.phase === "done";
  const title = hasFailed ? "更新失败" : isDone ? "更新完成" : "正在更新 Zyravik";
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
          <p>你的配置和连接数据没有丢失，可从官网重新下载安装包。</p>
          <Button variant="secondary" autoFocus onClick={close}>
            关闭
          </Button>
        </footer>
      )}
      {!hasFailed && !isDone && (
        <footer className="update-monitor__foot">请勿关闭电脑或断电；完成后会自动打开新版本。</footer>
      )}
    </main>
  );
}

function describeStatus(record: UpdateProgressRecord | null): string {
  if (!record) return "正在启动更新…";
  if (record.phase === "failed") return friendlyUpdateFailureReason(record.reason);
  if (record.phase === "done") return "新版本已启动";
  return record.message || (PHASE_LABELS[record.phase] ?? "");
}

/** The window is as high as what it shows. */
function reportHeight(content: HTMLElement): () => void {
  const observer = new ResizeObserver(() => {
    const height = Math.ceil(content.getBoundingClientRect().height);
    if (height > 0) window.zyravik.updater.setMonitorHeight(height);
  });
  observer.observe(content);
  return () => observer.disconnect();
}
