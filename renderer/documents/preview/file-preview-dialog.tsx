import { File } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef, useState, type WheelEvent } from "react";
import { CodeEditor } from "../../kit/code-editor/code-editor.tsx";
import { EditorLoading } from "../../kit/code-editor/editor-loading.tsx";
import { ContentState } from "../../kit/content-state.tsx";
import { DialogShell } from "../../kit/dialog/dialog-shell.tsx";
import { getLang } from "../../remote-fs/file-types.ts";
import { errorMessage } from "../../state/error-message.ts";
import { t as pageText, useText } from "../../texts/index.ts";
import { MediaContent } from "./media-content.tsx";
import { PREVIEW_TITLES, previewKindOf } from "./preview-kinds.ts";
import {
  blocksPreviewNavigation,
  hasScrollablePreviewAncestor,
  NavigationButton,
  navigationOf,
  type PreviewViewProps,
} from "./preview-navigation.tsx";
import type { Preview } from "./preview-store.ts";

/** One turn of a wheel causes many events, and must show only the next file. */
const WHEEL_GATE_MS = 300;

/** A file of any kind, with the directory's other files a key or a turn of the wheel away. */
export function FilePreviewDialog(props: PreviewViewProps) {
  const { preview, files, onClose } = props;
  const t = useText();
  const { position, previous, next } = navigationOf(props);
  const lastWheelAt = useRef(Number.NEGATIVE_INFINITY);

  function moveByKey(event: KeyboardEvent): void {
    if ((event.key !== "ArrowLeft" && event.key !== "ArrowRight") || blocksPreviewNavigation(event.target)) return;
    event.preventDefault();
    (event.key === "ArrowLeft" ? previous : next)?.();
  }

  function moveByWheel({ target, currentTarget, timeStamp, deltaY }: WheelEvent): void {
    if (blocksPreviewNavigation(target) || hasScrollablePreviewAncestor(target, currentTarget)) return;
    if (timeStamp - lastWheelAt.current < WHEEL_GATE_MS) return;
    lastWheelAt.current = timeStamp;
    if (deltaY !== 0) (deltaY < 0 ? previous : next)?.();
  }

  return (
    <DialogShell
      className="file-preview"
      contentClassName="file-preview__body"
      title={t(PREVIEW_TITLES[previewKindOf(preview.name)])}
      titleMeta={
        <>
          <span className="preview-name">{preview.name}</span>
          <span className="preview-counter">{`${position} / ${files.length}`}</span>
        </>
      }
      headerActions={
        <>
          <NavigationButton direction="previous" onClick={previous} />
          <NavigationButton direction="next" onClick={next} />
        </>
      }
      rootProps={{ onKeyDown: moveByKey }}
      onClose={onClose}
    >
      <div>{previous && <NavigationButton direction="previous" size="comfortable" onClick={previous} />}</div>
      <div className="file-preview__surface" tabIndex={-1} data-dialog-initial-focus onWheel={moveByWheel}>
        <PreviewContent key={`${preview.sessionId}:${preview.path}`} preview={preview} />
      </div>
      <div>{next && <NavigationButton direction="next" size="comfortable" onClick={next} />}</div>
    </DialogShell>
  );
}

function PreviewContent({ preview }: { preview: Preview }) {
  const t = useText();
  const kind = previewKindOf(preview.name);
  if (kind === "text") return <TextContent {...preview} />;
  if (kind !== "unsupported") return <MediaContent preview={preview} />;
  return <ContentState icon={File} title={preview.name} detail={t("filePreview.unsupportedFormat")} />;
}

function TextContent({ sessionId, path, name }: Preview) {
  const t = useText();
  const [text, setText] = useState<string>();
  useEffect(() => {
    window.zyravik.sftp.readFile(sessionId, path).then(setText, (error) => {
      const message = errorMessage(error) || pageText("filePreview.unknownError");
      setText(pageText("filePreview.readFailed", { message }));
    });
  }, [sessionId, path]);
  if (text === undefined) return <EditorLoading text={t("filePreview.loading")} />;
  return <CodeEditor variant="document" readOnly label={name} value={text} language={getLang(name)} />;
}
