import { lazy, Suspense } from "react";
import { useText } from "../../texts/index.ts";
import { LoadingSpinner } from "../progress.tsx";
import "./code-editor.css";

export interface CodeEditorProps {
  /** Names the editor for assistive technology. */
  label: string;
  value: string;
  onChange(value: string): void;
  /** A name or an alias of a language, such as "shell". */
  language?: string;
  wordWrap?: boolean;
}

interface SizedEditorProps extends CodeEditorProps {
  /** In pixels; without it the editor fills its container. */
  height?: number;
}

const Widget = lazy(() => import("./widget.tsx"));

/** A field for code. The editor itself is loaded when it is first needed. */
export function CodeEditor({ height, ...editor }: SizedEditorProps) {
  return (
    <div className="code-editor" style={{ height }}>
      <Suspense fallback={<Loading />}>
        <Widget {...editor} />
      </Suspense>
    </div>
  );
}

function Loading() {
  const t = useText();
  return (
    <div className="code-editor__loading" role="status">
      <LoadingSpinner size={20} />
      {t("editor.loading")}
    </div>
  );
}
