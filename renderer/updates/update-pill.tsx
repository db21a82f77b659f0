/*
 * Turns the state of an update into one button whose label and action follow the phase.
 * UpdateButton connects it to the store and its operations, while UpdatePill gets everything as
 * props and can be drawn in any phase without the store. The usual path leads from available
 * through downloading and downloaded to installing, and an error offers a retry.
 */
import type { CSSProperties } from "react";
import { joinClasses } from "../kit/join-classes.ts";
import { useText } from "../texts/index.ts";
import { formatChangelogBullets } from "./changelog.ts";
import { checkForUpdates, downloadUpdate, installUpdate, type UpdateState, useUpdateStore } from "./update-store.ts";
import "./update-pill.css";

/** The pill for this window's update. */
export function UpdateButton() {
  const update = useUpdateStore();
  return <UpdatePill {...update} onDownload={downloadUpdate} onInstall={installUpdate} onCheck={checkForUpdates} />;
}

export interface UpdatePillProps extends Pick<UpdateState, "phase" | "info" | "progress" | "error"> {
  onDownload(): void;
  onInstall(): void;
  onCheck(): void;
}

/** Leads through an update from the title bar; shows nothing while there is none that it could install. */
export function UpdatePill(props: UpdatePillProps) {
  const t = useText();
  const { phase, info, error } = props;
  if (phase === "idle" || phase === "checking" || info?.manualInstallRequired) return null;

  const progress = `${Math.round(props.progress)}%`;
  // Decides what a retry does: with an address and a checksum the download can start again, but
  // after a check that threw, info is null and a new check has to come first.
  const isComplete = Boolean(info?.hasUpdate && info.url && info.sha256);
  // The early return has ruled out "idle" and "checking", so the table needs no entry for them. An
  // undefined run disables the button.
  const { label, run } = {
    available: { label: t("update.available"), run: props.onDownload },
    downloading: { label: progress, run: undefined },
    downloaded: { label: t("update.restart"), run: props.onInstall },
    installing: { label: t("update.installing"), run: undefined },
    error: { label: t("update.retry"), run: isComplete ? props.onDownload : props.onCheck },
  }[phase];
  const changelog = formatChangelogBullets(info?.changelog);

  return (
    <button
      type="button"
      className={joinClasses("update-pill", `update-pill--${phase}`)}
      style={phase === "downloading" ? ({ "--update-progress": progress } as CSSProperties) : undefined}
      data-tooltip={phase === "error" ? error : t("update.tooltip", { version: info?.version ?? "", changelog })}
      disabled={!run}
      onClick={run}
    >
      {label}
    </button>
  );
}
