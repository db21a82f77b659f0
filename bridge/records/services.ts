import { z } from "zod";
import { text } from "./rules.ts";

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

export interface UpdateProgressEvent {
  percent: number;
  stage: "downloading" | "error" | "done";
  message?: string;
}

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
}

export const feedbackInputSchema = z.object({
  category: text(32, 1),
  content: text(2000, 5),
  system_info: text(500).optional(),
  contact: text(120).optional(),
});
export type FeedbackInput = z.infer<typeof feedbackInputSchema>;
export type FeedbackResult = { ok: true; id?: string | number } | { ok: false; error: string };

export interface SessionLogEntry {
  id: string;
  connectionName: string;
  host: string;
  size: number;
  createdAt: number;
  updatedAt: number;
}
