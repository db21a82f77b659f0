import { LoadingSpinner } from "../progress.tsx";

/** Stands in an editor's place while it, or its text, is loading. */
export function EditorLoading({ text }: { text: string }) {
  return (
    <div className="code-editor__loading" role="status">
      <LoadingSpinner size={20} />
      {text}
    </div>
  );
}
