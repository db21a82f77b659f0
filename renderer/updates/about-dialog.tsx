import { useEffect, useState } from "react";
import appIcon from "../../resources/icons/icon.svg";
import { Button } from "../kit/button.tsx";
import { DialogShell } from "../kit/dialog/dialog-shell.tsx";
import { joinClasses } from "../kit/join-classes.ts";
import type { DialogProps } from "../state/open-dialog.ts";
import { logFailure } from "../state/page-log.ts";
import { t, useText } from "../texts/index.ts";
import { ChangeList } from "./change-list.tsx";
import { splitChangelog } from "./changelog.ts";
import { ProgressBar } from "./progress-bar.tsx";
import { useServiceStore } from "./service-store.ts";
import {
  checkForUpdates,
  downloadUpdate,
  installUpdate,
  isUpdating,
  type UpdateState,
  useUpdateStore,
} from "./update-store.ts";
import "./about-dialog.css";

export function AboutDialog({ onClose }: DialogProps) {
  const t = useText();
  const website = useServiceStore((service) => service.website);
  const [version, setVersion] = useState("");
  useEffect(() => {
    window.zyravik.system.getAppVersion().then(setVersion, (error) => logFailure("about", error));
  }, []);
  const credits = (
    <div className="about__credits is-start">
      <p>© {new Date().getFullYear()} Zyravik</p>
      <p>Node.js · React · xterm.js · CodeMirror · ssh2</p>
    </div>
  );
  return (
    <DialogShell className="about" title={t("about.title")} footer={credits} onClose={onClose}>
      <div className="about__product">
        <img src={appIcon} alt="" width="56" height="56" draggable="false" />
        <div>
          <div className="about__name">
            <h3>Zyravik</h3>
            <span className="about__version">{version || "-"}</span>
          </div>
          <p>{t("about.slogan")}</p>
          <p className="about__summary">
            {t("about.summary")}
            {website && " · "}
            {website && (
              <a href={website} target="_blank" rel="noreferrer">
                {t("about.visitWebsite")}
              </a>
            )}
          </p>
        </div>
      </div>
      <UpdateSection runningVersion={version} />
    </DialogShell>
  );
}

function UpdateSection({ runningVersion }: { runningVersion: string }) {
  const t = useText();
  const update = useUpdateStore();
  const { hasUpdateService, website } = useServiceStore();
  const { phase, info, progress } = update;
  const changes = info?.hasUpdate && !isUpdating(phase) ? splitChangelog(info.changelog) : [];
  const manualInstallUrl = info?.manualInstallRequired && (info.manualInstallUrl || website);
  return (
    <section className="about__update" aria-live="polite">
      <div className="about__update-head">
        <div className="about__status">
          <h4>{t("about.softwareUpdate")}</h4>
          <p className={joinClasses(phase === "error" && "is-error")}>
            {hasUpdateService ? describeStatus(update, runningVersion) : t("about.noService")}
          </p>
        </div>
        {hasUpdateService && !info?.hasUpdate && (
          <Button
            variant="secondary"
            loading={phase === "checking"}
            disabled={isUpdating(phase)}
            onClick={checkForUpdates}
          >
            {t(phase === "checking" ? "about.checking" : "about.checkUpdate")}
          </Button>
        )}
        {manualInstallUrl && (
          <Button variant="primary" onClick={() => window.open(manualInstallUrl)}>
            {t("about.goToWebsite")}
          </Button>
        )}
        {info?.hasUpdate && !info.manualInstallRequired && (
          <Button
            variant="primary"
            loading={isUpdating(phase)}
            onClick={phase === "downloaded" ? installUpdate : downloadUpdate}
          >
            {nameUpdateButton(update)}
          </Button>
        )}
      </div>
      {changes.length > 0 && <ChangeList items={changes} />}
      {phase === "downloading" && <ProgressBar percent={Math.round(progress)} label={t("about.softwareUpdate")} />}
    </section>
  );
}

function describeStatus({ phase, info, progress, error, checkedAt }: UpdateState, runningVersion: string): string {
  const version = info?.version ?? "";
  if (phase === "checking") return t("about.checkingLatest");
  if (phase === "downloading") return t("about.downloading", { version, percent: Math.round(progress) });
  if (phase === "downloaded") return t("about.downloadedRestart");
  if (phase === "installing") return t("about.downloadedInstalling");
  if (phase === "error") return info?.hasUpdate ? t("about.updateFailed", { error }) : error;
  if (info?.manualInstallRequired) {
    // The older hint names its two versions, and would mislead about any others.
    const isLegacyUpdate = runningVersion === "6.1.2" && version === "6.1.3";
    return isLegacyUpdate ? t("about.legacyUpdateHint") : t("about.manualUpdateHint", { version });
  }
  if (info?.hasUpdate) return t("about.newVersionFound", { version });
  return t(checkedAt > 0 ? "about.upToDate" : "about.checkPrompt");
}

function nameUpdateButton({ phase, progress }: UpdateState): string {
  if (phase === "downloading") return `${Math.round(progress)}%`;
  if (phase === "downloaded") return t("about.restartUpdate");
  if (phase === "installing") return t("about.installing");
  return t(phase === "error" ? "about.retryUpdate" : "about.downloadNow");
}
