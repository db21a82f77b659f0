import type { ReactNode } from "react";
import { SectionErrorBoundary } from "../chrome/error-boundary.tsx";
import { SftpPanel } from "../files/sftp-panel.tsx";
import { QuickCmdPanel } from "../quick-commands/quick-cmd-panel.tsx";
import { useAppStore } from "../state/app-store.ts";
import {
  BOTTOM_PANEL_MIN_HEIGHT,
  getBottomPanelMaxHeight,
  resizeBottomPanel,
  useWorkbenchStore,
} from "../state/workbench-store.ts";
import { useText } from "../texts/index.ts";
import { ResizeHandle } from "./resize-handle.tsx";

/** Files and quick commands below the terminal. The one not shown keeps its state. */
export function BottomPanel({ isShown, fillsColumn }: { isShown: boolean; fillsColumn: boolean }) {
  const t = useText();
  const showsQuickCommands = useAppStore((state) => state.quickCmdPanelVisible);
  return (
    <ResizablePanel isShown={isShown} fillsColumn={fillsColumn}>
      <div className="bottom-pane" hidden={showsQuickCommands}>
        <SectionErrorBoundary name={t("app.nameFileManager")}>
          <SftpPanel />
        </SectionErrorBoundary>
      </div>
      <div className="bottom-pane" hidden={!showsQuickCommands}>
        <SectionErrorBoundary name={t("app.nameQuickCommand")}>
          <QuickCommands />
        </SectionErrorBoundary>
      </div>
    </ResizablePanel>
  );
}

function QuickCommands() {
  const sendMode = useWorkbenchStore((state) => state.sendMode);
  return <QuickCmdPanel sendMode={sendMode} />;
}

interface ResizablePanelProps {
  isShown: boolean;
  fillsColumn: boolean;
  children: ReactNode;
}

function ResizablePanel({ isShown, fillsColumn, children }: ResizablePanelProps) {
  const t = useText();
  const height = useWorkbenchStore((state) => state.bottomPanelHeight);
  const followPointer = (_x: number, y: number) => {
    const bottom = document.querySelector(".app-main")?.getBoundingClientRect().bottom ?? window.innerHeight;
    resizeBottomPanel(bottom - y);
  };
  return (
    <>
      {isShown && (
        <ResizeHandle
          orientation="horizontal"
          label={t("app.resizeBottomPanel")}
          value={height}
          min={BOTTOM_PANEL_MIN_HEIGHT}
          max={getBottomPanelMaxHeight(window.innerHeight)}
          onDrag={followPointer}
          onStep={(change) => resizeBottomPanel(height + change)}
        />
      )}
      <section className="bottom-panel" hidden={!isShown} style={fillsColumn ? { flex: 1 } : { height }}>
        {children}
      </section>
    </>
  );
}
