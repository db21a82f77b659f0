import { type CSSProperties, useEffect, useRef, useState } from "react";
import { PanelProgress } from "../../kit/progress.tsx";

/** The messages that the page in the frame sends. */
type FrameMessage =
  { kind: "shown"; width: number; height: number } | { kind: "failed" } | { kind: "key"; pressed: KeyboardEventInit };

interface MediaFrameProps {
  address: string;
  name: string;
  isPicture: boolean;
  /** The browser cannot show the file. */
  onFailed(): void;
}

/** A remote picture, sound or film in a page that the stream server makes for it. */
export function MediaFrame({ address, name, isPicture, onFailed }: MediaFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [isLoading, setLoading] = useState(true);
  const [size, setSize] = useState<CSSProperties>();

  useEffect(() => {
    const receive = ({ source, data }: MessageEvent<FrameMessage>) => {
      if (!source || source !== frame.current?.contentWindow) return;
      if (data.kind === "key") {
        frame.current.dispatchEvent(new KeyboardEvent("keydown", { ...data.pressed, bubbles: true }));
        return;
      }
      if (data.kind === "failed") {
        onFailed();
        return;
      }
      const { width, height } = data;
      setLoading(false);
      if (width > 0 && height > 0) setSize({ width, aspectRatio: `${width} / ${height}` });
    };
    window.addEventListener("message", receive);
    return () => window.removeEventListener("message", receive);
  }, [onFailed]);

  return (
    <>
      {isLoading && <PanelProgress />}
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
