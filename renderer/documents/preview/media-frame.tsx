import { TriangleAlert } from "lucide-react";
import { type CSSProperties, useEffect, useRef, useState } from "react";
import { ContentState } from "../../kit/content-state.tsx";
import { PanelProgress } from "../../kit/progress.tsx";
import { useText } from "../../texts/index.ts";

const PROBE_INTERVAL_MS = 1000;
/** Counted in probes and not by the clock, so that a computer that slept stops no preview on waking. */
const MAX_MISSED_PROBES = 8;

/** What the page in the frame says. */
type FrameMessage =
  | { kind: "ready" | "alive" }
  | { kind: "shown"; width: number; height: number }
  | { kind: "key"; pressed: KeyboardEventInit };

/**
 * A remote picture, sound or film in a frame with a process of its own. A file of a few lines can keep a browser busy for
 * ever: then the frame answers no more and is removed, and its process ends with it.
 */
export function MediaFrame({ address, name, isPicture }: { address: string; name: string; isPicture: boolean }) {
  const t = useText();
  const frame = useRef<HTMLIFrameElement>(null);
  const [state, setState] = useState<"loading" | "shown" | "stopped">("loading");
  const [size, setSize] = useState<CSSProperties>();

  useEffect(() => {
    let missedProbes = Number.NaN; // Until the frame is ready nothing is expected of it.
    const receive = ({ source, data }: MessageEvent<FrameMessage>) => {
      if (!source || source !== frame.current?.contentWindow) return;
      missedProbes = 0;
      if (data.kind === "key")
        frame.current.dispatchEvent(new KeyboardEvent("keydown", { ...data.pressed, bubbles: true }));
      if (data.kind !== "shown") return;
      setState("shown");
      if (data.width > 0 && data.height > 0)
        setSize({ width: data.width, aspectRatio: `${data.width} / ${data.height}` });
    };
    const probe = () => {
      missedProbes += 1;
      if (missedProbes > MAX_MISSED_PROBES) setState("stopped");
      else frame.current?.contentWindow?.postMessage("", "*");
    };
    window.addEventListener("message", receive);
    const timer = setInterval(probe, PROBE_INTERVAL_MS);
    return () => {
      window.removeEventListener("message", receive);
      clearInterval(timer);
    };
  }, []);

  if (state === "stopped") {
    return (
      <ContentState icon={TriangleAlert} title={t("filePreview.stopped")} detail={t("filePreview.stoppedDetail")} />
    );
  }
  return (
    <>
      {state === "loading" && <PanelProgress />}
      <iframe
        ref={frame}
        src={address}
        title={name}
        style={isPicture ? size : undefined}
        tabIndex={isPicture ? -1 : undefined}
        referrerPolicy="no-referrer"
        allow="autoplay; fullscreen"
      />
    </>
  );
}
