import { Music, TriangleAlert } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { ContentState } from "../../kit/content-state.tsx";
import { useText } from "../../texts/index.ts";
import { MediaFrame } from "./media-frame.tsx";
import { previewKindOf } from "./preview-kinds.ts";
import { frameAddress, type Preview } from "./preview-store.ts";

/** A picture, a sound, a video or a PDF, straight from the stream server. */
export function MediaContent({ preview }: { preview: Preview }) {
  const kind = previewKindOf(preview.name);
  const address = frameAddress(preview, kind === "pdf" ? "stream" : "view");
  return (
    <div key={address} className={`preview-media preview-media--${kind}`} data-tooltip-boundary>
      <Media address={address} name={preview.name} kind={kind} />
    </div>
  );
}

interface MediaProps {
  address: string;
  name: string;
  kind: ReturnType<typeof previewKindOf>;
}

/**
 * Shows a media file in a frame. Even a small one can keep the browser drawing for ever. The core then reports that the
 * frame hangs, and removing the frame ends its process.
 */
function Media({ address, name, kind }: MediaProps) {
  const t = useText();
  const [failure, setFailure] = useState<"stopped" | "notShown">();
  const showFailure = useCallback(() => setFailure("notShown"), []);
  useEffect(() => window.zyravik.system.onFrameHung(() => setFailure("stopped")), []);
  if (failure) {
    const detail = t(`filePreview.${failure}Detail`);
    return <ContentState icon={TriangleAlert} title={t(`filePreview.${failure}`)} detail={detail} />;
  }
  // The browser shows no PDF in a sandbox. The stream server gives a frame nothing but PDFs.
  if (kind === "pdf") return <iframe src={address} title={name} referrerPolicy="no-referrer" />;
  return (
    <>
      {kind === "audio" && (
        <>
          <Music aria-hidden="true" />
          <span className="preview-name">{name}</span>
        </>
      )}
      <MediaFrame address={address} name={name} isPicture={kind === "image"} onFailed={showFailure} />
    </>
  );
}
