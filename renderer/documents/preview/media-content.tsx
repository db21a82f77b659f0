import { Music } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { PanelProgress } from "../../kit/progress.tsx";
import { previewKindOf } from "./preview-kinds.ts";
import { type Preview, streamAddress } from "./preview-store.ts";

/** A picture, a sound, a video or a PDF, straight from the stream server. */
export function MediaContent({ preview }: { preview: Preview }) {
  const { name } = preview;
  const kind = previewKindOf(name);
  const address = streamAddress(preview);
  return (
    <div key={address} className={`preview-media preview-media--${kind}`} data-tooltip-boundary>
      {kind === "image" && <Picture address={address} name={name} />}
      {kind === "video" && <Player element="video" address={address} />}
      {kind === "audio" && (
        <>
          <Music aria-hidden="true" />
          <span className="preview-name">{name}</span>
          <Player element="audio" address={address} />
        </>
      )}
      {/* The browser shows no PDF in a sandbox. The stream server gives a frame nothing but PDFs. */}
      {kind === "pdf" && <iframe src={address} title={name} referrerPolicy="no-referrer" />}
    </div>
  );
}

function Picture({ address, name }: { address: string; name: string }) {
  const [isLoading, setLoading] = useState(true);
  const endLoading = () => setLoading(false);
  return (
    <>
      {isLoading && <PanelProgress />}
      <img src={address} alt={name} onLoad={endLoading} onError={endLoading} />
    </>
  );
}

function Player({ element: Element, address }: { element: "audio" | "video"; address: string }) {
  const player = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    const media = player.current;
    if (!media) return;
    media.src = address;
    // A player that is only removed keeps its connection, and the browser opens no more than six to one server.
    return () => {
      media.removeAttribute("src");
      media.load();
    };
  }, [address]);
  return <Element ref={player} controls autoPlay />;
}
