/** The core's view of a session; the page adds "error" to it. */
export type SshSessionStatus = "connecting" | "connected" | "disconnected";

export interface SshCloseInfo {
  reason: "idle_timeout" | "remote_exit" | "connection_lost" | "unknown_remote_close" | "intentional_disconnect";
  exitCode?: number;
  signal?: string;
  description?: string;
}

export interface SshRetryInfo {
  /** 1 to 8. */
  attempts: number;
  /** Milliseconds until that attempt. */
  delay: number;
}

export interface HostKeyInfo {
  host: string;
  port: number;
  /** Identifies the key; a trusted key is stored with it as `hash`. */
  hostHash: string;
  fingerprint: string;
  keyType: string;
  keyBase64: string;
}

/** What a server or a jump host asks during the login, in its own words. */
export interface LoginQuestion {
  /** Identifies the question, so that an answer cannot count for the next one. */
  id: number;
  host: string;
  port: number;
  name: string;
  instructions: string;
  /** Only what is typed in answer to a prompt with `echo` may be shown. */
  prompts: { prompt: string; echo: boolean }[];
  /** Whether the server has refused the last answers, or the password that it got with them. */
  isAskedAgain?: boolean;
}
