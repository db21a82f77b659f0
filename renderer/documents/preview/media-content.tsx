import { Music } from "lucide-react";
import { MediaFrame } from "./media-frame.tsx";
import { previewKindOf } from "./preview-kinds.ts";
import { frameAddress, type Preview } from "./preview-store.ts";

/** A picture, a sound, a video or a PDF, straight from the stream server. */
export function MediaContent({ preview }: { preview: Preview }) {
  const { name } = preview;
  const kind = previewKindOf(name);
  const address = frameAddress(preview, kind === "pdf" ? "stream" : "view");
  return (
    <div key={address} className={`preview-media preview-media--${kind}`} data-tooltip-boundary>
      {kind === "audio" && (
        <>
          <Music aria-hidden="true" />
          <span className="preview-name">{name}</span>
        </>
      )}
      {/* The browser shows no PDF in a sandbox. The stream server gives a frame nothing but PDFs. */}
      {kind === "pdf" ? (
        // Without the viewer's side panel, which would be half of the card.
        <iframe src={`${address}#navpanes=0`} title={name} referrerPolicy="no-referrer" />
      ) : (
        <MediaFrame address={address} name={name} isPicture={kind === "image"} />
      )}
    </div>
  );
}
