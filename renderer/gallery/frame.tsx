import { useState } from "react";
import { SectionErrorBoundary } from "../chrome/error-boundary.tsx";
import { Latency, SessionTimer } from "../chrome/session-clock.tsx";
import { Button } from "../kit/button.tsx";
import { UpdatePill, type UpdatePillProps } from "../updates/update-pill.tsx";
import { Heading } from "./heading.tsx";

const PHASES: UpdatePillProps["phase"][] = ["available", "downloading", "downloaded", "installing", "error"];
const FOUND = { hasUpdate: true, version: "1.5.0", changelog: "- Faster start\n* Fewer clicks", url: "", sha256: "" };

const ignore = () => {};

/** Parts of the window's frame that depend on what happens elsewhere. */
export function FrameParts() {
  const [openedAt] = useState(Date.now);
  return (
    <section>
      <Heading>Frame</Heading>
      <div className="gallery__row">
        {PHASES.map((phase) => (
          <UpdatePill
            key={phase}
            phase={phase}
            info={FOUND}
            progress={64.4}
            error="HTTP 503"
            onDownload={ignore}
            onInstall={ignore}
            onCheck={ignore}
          />
        ))}
      </div>
      <div className="gallery__row status-bar" style={{ padding: "0 12px" }}>
        <SessionTimer status="connected" connectedAt={openedAt} />
        <Latency latency={12.5} sampledAt={openedAt} />
        <SessionTimer status="connecting" />
        <SessionTimer status="disconnected" disconnectedAt={openedAt} />
      </div>
      <div className="gallery__surface">
        <SectionErrorBoundary name="终端">
          <Fragile />
        </SectionErrorBoundary>
      </div>
    </section>
  );
}

function Fragile() {
  const [isBroken, setIsBroken] = useState(false);
  if (isBroken) throw new Error("没有可显示的数据");
  return <Button onClick={() => setIsBroken(true)}>Break</Button>;
}
