import { useCallback, useEffect, useRef, useState } from "react";
import { errorMessage } from "../../../state/error-message.ts";
import { notify } from "../../../state/notify.ts";
import { t } from "../../../texts/index.ts";
import { fetchAll, type SystemInfo } from "./load-system-info.ts";

interface SystemInfoState extends SystemInfo {
  isLoading: boolean;
  /** The load itself broke off, not one of its sections. */
  hasFailed: boolean;
}

const NO_FAILURES = { failedSections: [], reasons: [], hasFailed: false };

/** Loads when the session changes and on `refresh`. What is shown stays until the newest load replaces it. */
export function useSystemInfo(sessionId: string | undefined) {
  const [info, setInfo] = useState<SystemInfoState>({ ...NO_FAILURES, isLoading: sessionId !== undefined });
  const newest = useRef<AbortController>(undefined);

  const load = useCallback(async () => {
    const update = (change: Partial<SystemInfoState>) => setInfo((state) => ({ ...state, ...change }));
    newest.current?.abort();
    newest.current = new AbortController();
    const { signal } = newest.current;
    update({ ...NO_FAILURES, isLoading: sessionId !== undefined });
    if (!sessionId) return;
    try {
      await fetchAll(sessionId, signal, update);
    } catch (error) {
      if (signal.aborted) return;
      update({ ...NO_FAILURES, hasFailed: true });
      notify("error", t("systemInfoExt.fetchFailed", { error: errorMessage(error) }));
    }
    if (!signal.aborted) update({ isLoading: false });
  }, [sessionId]);

  useEffect(() => {
    void load();
    return () => newest.current?.abort();
  }, [load]);

  return { ...info, refresh: () => void load() };
}
