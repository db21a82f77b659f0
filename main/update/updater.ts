/*
 * The core verifies a signed manifest and the package's digest, copies the installation to a private folder, starts
 * the installer and its progress window from that copy, and quits. The installer (`installer/`) exchanges the folder
 * `app` by rename, starts the new version and waits until its page has drawn itself and spoken with the core; on any
 * failure it puts the old one back and starts that. The three processes share only small files in the data directory
 * (`state-files.ts`).
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import path from "node:path";
import type { Unsubscribe } from "../../bridge/catalogue.ts";
import { coreFailure } from "../../bridge/error-kinds.ts";
import type { UpdateCheckResult, UpdateProgressEvent } from "../../bridge/records/services.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { checkForUpdate } from "./check.ts";
import { downloadFile, sha256File } from "./download.ts";
import { startInstallation } from "./install.ts";
import { requireHttpsUrl } from "./manifest.ts";
import { resolveUpdateUrl } from "./service.ts";
import { cleanUpdateDir, getUpdateDir } from "./update-folder.ts";

/** A release whose signature was verified by a check. */
interface ApprovedUpdate {
  info: UpdateCheckResult;
  /** Set once a download has matched the digest. */
  packagePath?: string;
  downloadInFlight?: Promise<string>;
}

type ProgressListener = (event: UpdateProgressEvent) => void;

/**
 * Checks for, downloads and installs updates. All windows share one instance, so a release that was approved for one
 * window is approved for all.
 */
export class Updater {
  #approved: ApprovedUpdate | null = null;
  #isInstalling = false;
  readonly #listeners = new Set<ProgressListener>();

  onProgress(listener: ProgressListener): Unsubscribe {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /**
   * Checks for an update. The approved release and its downloaded package are kept until another check succeeds with a
   * different result.
   */
  async check(metadataUrl = resolveUpdateUrl()): Promise<UpdateCheckResult> {
    void cleanUpdateDir(path.basename(this.#approved?.packagePath ?? ""));
    if (!metadataUrl) throw coreFailure("此版本未设置更新服务");
    const info = await checkForUpdate(requireHttpsUrl(metadataUrl));
    if (info.error !== undefined) return info;
    if (!info.sha256) this.#approved = null;
    else if (this.#approved?.info.sha256 === info.sha256) this.#approved.info = info;
    else this.#approved = { info };
    return info;
  }

  /** Returns the path of the verified package. Windows that ask at the same time share one download. */
  async download(url: string, sha256: string): Promise<string> {
    const approved = this.#approved;
    if (requireHttpsUrl(url) !== approved?.info.url || sha256.toLowerCase() !== approved.info.sha256) {
      throw coreFailure("更新包未通过本次更新检查");
    }
    if (!approved.packagePath || !existsSync(approved.packagePath)) {
      approved.downloadInFlight ??= this.#downloadPackage(approved).finally(() => {
        approved.downloadInFlight = undefined;
      });
      approved.packagePath = await approved.downloadInFlight;
    }
    const { info, packagePath } = approved;
    this.#emitProgress({ percent: 100, stage: "downloaded", info, packagePath });
    return packagePath;
  }

  async #downloadPackage(approved: ApprovedUpdate): Promise<string> {
    const destination = path.join(getUpdateDir(), `zyravik-update-${randomUUID()}.zip`);
    const reportProgress = (percent: number) => this.#emitProgress({ percent, stage: "downloading" });
    try {
      await mkdir(getUpdateDir(), { recursive: true });
      reportProgress(0);
      await downloadFile(approved.info.url, destination, reportProgress);
      if ((await sha256File(destination)) !== approved.info.sha256) throw coreFailure("SHA256 校验失败");
      if (this.#approved !== approved) throw coreFailure("更新包未通过本次更新检查");
      reportProgress(100);
      return destination;
    } catch (error) {
      await rm(destination, { force: true }).catch(() => {}); // a later check removes it
      this.#emitProgress({ percent: 0, stage: "error", message: messageOf(error) });
      throw error;
    }
  }

  /**
   * Starts the installer, which waits for this process to exit, so the caller must quit afterwards. Fails with the kind
   * "cancelled" if `mayQuit` returns false.
   */
  async install(packagePath: string, mayQuit: () => Promise<boolean>): Promise<void> {
    if (this.#isInstalling) throw coreFailure("更新已在安装中", { kind: "cancelled" });
    this.#isInstalling = true;
    try {
      const file = path.resolve(packagePath);
      const { version } = await this.#verifyPackage(file);
      await startInstallation(file, version, mayQuit);
    } catch (error) {
      this.#isInstalling = false;
      throw error;
    }
    this.#emitProgress({ percent: 100, stage: "done" });
  }

  async #verifyPackage(file: string): Promise<UpdateCheckResult> {
    const approved = this.#approved;
    if (path.extname(file).toLowerCase() !== ".zip" || !file.startsWith(getUpdateDir() + path.sep)) {
      throw coreFailure("升级包路径不合法");
    }
    if (file !== approved?.packagePath) throw coreFailure("升级包未通过完整性校验");
    if (!existsSync(file)) throw coreFailure("升级包不存在");
    if ((await sha256File(file)) !== approved.info.sha256) {
      approved.packagePath = undefined;
      throw coreFailure("升级包在下载后已被修改，拒绝安装");
    }
    return approved.info;
  }

  #emitProgress(event: UpdateProgressEvent): void {
    for (const listener of this.#listeners) {
      try {
        listener(event);
      } catch (error) {
        debugLog("updater", `a progress listener failed: ${messageOf(error)}`);
      }
    }
  }
}
