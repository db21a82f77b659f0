import { z } from "zod";
import { text } from "./rules.ts";

/** What this build was given when it was packaged. */
export interface ServiceInfo {
  hasUpdateService: boolean;
  hasFeedbackService: boolean;
  /** Empty when it has none. */
  website: string;
}

export interface UpdateCheckResult {
  hasUpdate: boolean;
  version: string;
  changelog: string;
  url: string;
  minVersion?: unknown;
  forced?: boolean;
  sha256?: string;
  manualInstallRequired?: boolean;
  manualInstallUrl?: string;
  error?: string;
  errorKind?: "signature" | "manifest" | "network" | "unknown";
}

export type UpdateProgressEvent =
  /** "done" says that the installer has started. */
  | { percent: number; stage: "downloading" | "error" | "done"; message?: string }
  /** Has all that a window needs to install what another one has downloaded. */
  | { percent: number; stage: "downloaded"; info: UpdateCheckResult; packagePath: string };

export interface UpdateFailureRecord {
  reason: string;
  at: number;
  rolledBack: boolean;
  targetVersion: string;
}

export interface UpdateProgressRecord {
  phase: "waiting-exit" | "extracting" | "backing-up" | "replacing" | "launching" | "done" | "failed";
  percent: number;
  targetVersion?: string;
  message?: string;
  reason?: string;
  launchedPid?: number;
  installerPid?: number;
}

export const feedbackInputSchema = z.object({
  category: text(32, 1),
  content: text(2000, 5),
  system_info: text(500).optional(),
  contact: text(120).optional(),
});
export type FeedbackInput = z.infer<typeof feedbackInputSchema>;
export type FeedbackResult = { ok: true; id?: string | number } | { ok: false; error: string };

/** It becomes a file's name, so it can hold no path. */
export const sessionLogId = z.string().regex(/^[\w-]{1,256}$/, { error: "Invalid session log id" });

export interface SessionLogEntry {
  id: string;
  connectionName: string;
  host: string;
  size: number;
  createdAt: number;
  updatedAt: number;
}
