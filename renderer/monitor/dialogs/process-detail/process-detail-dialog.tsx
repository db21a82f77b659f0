import { Banner } from "../../../kit/banner.tsx";
import { Button } from "../../../kit/button.tsx";
import { useConfirm } from "../../../kit/question/use-confirm.tsx";
import { useAppStore } from "../../../state/app-store.ts";
import { useConnectionStore } from "../../../state/connection-store.ts";
import type { DialogProps } from "../../../state/open-dialog.ts";
import type { ProcessInfo } from "../../../state/process-info.ts";
import { joinNames, useText } from "../../../texts/index.ts";
import { MonitorDialog, Placeholder, RefreshButton, RetryBanner } from "../controls.tsx";
import { type KillSignal, killProcess } from "../kill-process.ts";
import { ProcessFacts } from "./process-facts.tsx";
import { useProcessDetail } from "./use-process-detail.ts";
import "./process-detail.css";

/** The detail dialog that the app store asks for, if any. */
export function OpenProcessDetail() {
  const process = useAppStore((state) => (state.processDetailOpen ? state.detailProcess : null));
  const sessionId = useAppStore((state) => state.detailProcessSessionId);
  if (!process || !sessionId) return null;

  // When a kill is answered late, the user may be looking at another process already.
  const close = () => {
    const { detailProcess, setProcessDetailOpen } = useAppStore.getState();
    if (detailProcess === process) setProcessDetailOpen(false);
  };
  return (
    <ProcessDetailDialog key={`${sessionId} ${process.pid}`} process={process} sessionId={sessionId} onClose={close} />
  );
}

function ProcessDetailDialog({
  process,
  sessionId,
  onClose,
}: DialogProps & { process: ProcessInfo; sessionId: string }) {
  const t = useText();
  const detail = useProcessDetail(sessionId, process);
  const isConnected = useConnectionStore(({ sessions }) => sessions.get(sessionId)?.status === "connected");
  const { confirm, dialog: question } = useConfirm();
  const { pid, name, startTicks } = detail.process;
  const title = t("processManager.detailTitle", { name, pid });

  async function handleKill(signal: KillSignal): Promise<void> {
    if (!(await killProcess(confirm, { sessionId, pid, name, startTicks }, signal))) return;
    useAppStore.getState().bumpProcessListNonce();
    onClose();
  }

  return (
    <>
      <MonitorDialog
        sessionId={sessionId}
        hasOldFigures={detail.isUnavailable || !isConnected}
        title={<span className="process-detail__title">{title}</span>}
        ariaLabel={title}
        modalLayer="process-detail"
        className="process-detail"
        overlayClassName="process-detail__overlay"
        onClose={onClose}
        headerActions={
          <>
            <RefreshButton loading={detail.isLoading} disabled={!isConnected} onClick={detail.refresh}>
              {t("processManager.refresh")}
            </RefreshButton>
            <Button size="compact" variant="secondary" disabled={!isConnected} onClick={() => void handleKill("TERM")}>
              {t("processManager.terminate")}
            </Button>
            <Button size="compact" variant="danger" disabled={!isConnected} onClick={() => void handleKill("KILL")}>
              {t("processManager.kill9")}
            </Button>
          </>
        }
        footer={
          <Button variant="secondary" onClick={onClose} data-dialog-initial-focus>
            {t("processManager.close")}
          </Button>
        }
      >
        <DetailBody {...detail} isConnected={isConnected} />
      </MonitorDialog>
      {question}
    </>
  );
}

function DetailBody({ isConnected, ...detail }: ReturnType<typeof useProcessDetail> & { isConnected: boolean }) {
  const t = useText();
  if (detail.isGone) return <Placeholder>{t("processManager.processGone")}</Placeholder>;
  if (!detail.isFetched) return <Placeholder isBusy>{t("processManager.loading")}</Placeholder>;
  const fields = joinNames(detail.degradedFields.map((field) => t(`processManager.degraded${field}`)));
  return (
    <>
      {!isConnected && <Banner tone="warning">{t("monitor.sessionNotConnected")}</Banner>}
      {isConnected && detail.isUnavailable && (
        <RetryBanner text={t("processManager.detailFetchFailed")} loading={detail.isLoading} onClick={detail.retry}>
          {t("processManager.refresh")}
        </RetryBanner>
      )}
      <ProcessFacts process={detail.process} />
      {fields && <Banner tone="warning">{t("processManager.degradedFields", { fields })}</Banner>}
    </>
  );
}
