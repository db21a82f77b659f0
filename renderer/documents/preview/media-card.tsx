import { X } from "lucide-react";
import { Button } from "../../kit/button.tsx";
import { useText } from "../../texts/index.ts";
import { MediaContent } from "./media-content.tsx";
import { PREVIEW_TITLES, previewKindOf } from "./preview-kinds.ts";
import { NavigationButton, navigationOf, type PreviewViewProps } from "./preview-navigation.tsx";

/** A media file on a card that floats over the file list or the editor. */
export function SftpMediaPreview(props: PreviewViewProps) {
  const { preview, files, onClose } = props;
  const t = useText();
  const kind = previewKindOf(preview.name);
  const title = t(PREVIEW_TITLES[kind]);
  const { position, previous, next } = navigationOf(props);
  return (
    <section className={`media-card media-card--${kind}`} aria-label={title}>
      <header className="media-card__header">
        <strong>{title}</strong>
        <span className="preview-name" title={preview.name}>
          {preview.name}
        </span>
        {files.length > 1 && (
          <>
            <span className="preview-counter">{`${position}/${files.length}`}</span>
            <NavigationButton direction="previous" onClick={previous} />
            <NavigationButton direction="next" onClick={next} />
          </>
        )}
        <Button
          size="compact"
          iconOnly
          icon={<X />}
          tooltip={t("filePreview.closePreview")}
          aria-label={t("filePreview.closePreview")}
          onClick={onClose}
        />
      </header>
      <MediaContent preview={preview} />
    </section>
  );
}
