import { type ComponentType, lazy, type Ref, Suspense, useState } from "react";
import { useText } from "../../texts/index.ts";
import { EditorLoading } from "./editor-loading.tsx";
import "./code-editor.css";
import type { EditorSnapshot } from "./create-editor.ts";

/** Both count from 1. */
export interface CursorPosition {
  line: number;
  column: number;
}

export interface CodeEditorHandle {
  focus(): void;
  find(): void;
  findAndReplace(): void;
}

export interface CodeEditorProps {
  /** Names the editor for assistive technology. */
  label: string;
  value: string;
  /** A character for each line break of the text, if they are of several kinds. The editor only moves them along. */
  lineEnds?: string | undefined;
  /** For the user's edits only. Every line break of the text is a line feed. */
  onChange?(value: string, lineEnds?: string): void;
  onCursorChange?(position: CursorPosition): void;
  /** Shows the text without colours from the start. */
  isPlain?: boolean;
  /** Says, once that is known, whether the text is too much for colours and shown without. */
  onPlainChange?(isPlain: boolean): void;
  /** A name or an alias of a language, such as "shell". An unknown one is shown plain. It never changes. */
  language?: string;
  wordWrap?: boolean;
  readOnly?: boolean;
  /**
   * A "field" stands in a form. A "document" fills a pane without a frame, and has folding, find and replace; Tab
   * indents there, and Escape followed by Tab leaves it. The variant never changes.
   */
  variant?: "field" | "document";
  autoFocus?: boolean;
  /** Where it begins if it has no snapshot. */
  cursor?: CursorPosition | undefined;
  /** From `onLeave`: an editor with the same text begins with its cursor, its place and what can be undone. */
  snapshot?: EditorSnapshot | undefined;
  /** Called when the editor goes. */
  onLeave?(snapshot: EditorSnapshot): void;
  ref?: Ref<CodeEditorHandle>;
}

interface SizedEditorProps extends CodeEditorProps {
  /** In pixels; without it the editor fills its container. */
  height?: number;
}

const LazyWidget = lazy(() => import("./widget.tsx"));
let PreloadedWidget: ComponentType<CodeEditorProps> | undefined;

/** Call this before an editor is shown, so that the user can type into it at once. */
export async function preloadCodeEditor(): Promise<void> {
  PreloadedWidget ??= (await import("./widget.tsx")).default;
}

/** An editor for code. The editor itself is loaded when it is first needed. */
export function CodeEditor({ height, variant = "field", ...editor }: SizedEditorProps) {
  const t = useText();
  // A lazy component is never there in the first frame, even if it was loaded before.
  const [Widget] = useState(() => PreloadedWidget ?? LazyWidget);
  return (
    <div className={`code-editor code-editor--${variant}`} style={{ height }}>
      <Suspense fallback={<EditorLoading text={t("editor.loading")} />}>
        <Widget {...editor} variant={variant} />
      </Suspense>
    </div>
  );
}
