import { ArrowLeft, RotateCw } from "lucide-react";
import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { readableNames } from "../../../bridge/remote-names.ts";
import { focusText, useBorrowedFocus } from "../../kit/borrowed-focus.ts";
import { useImeCompositionGuard } from "../../kit/composition.ts";
import { WorkbenchIconButton } from "../../kit/workbench-controls.tsx";
import { loadDir } from "../../remote-fs/load-directory.ts";
import { goUp } from "../../remote-fs/navigation.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { useText } from "../../texts/index.ts";
import { Breadcrumb } from "./breadcrumb.tsx";
import { handleEditPathSubmit } from "./typed-path.ts";

/** Shows the current directory as a breadcrumb; a click beside its buttons lets the user type a path. */
export function PathBox({ sessionId, path }: { sessionId: string; path: string }) {
  const t = useText();
  const box = useRef<HTMLDivElement>(null);
  /** The directory in which the typing began; leaving that ends it. */
  const [editedIn, setEditedIn] = useState<string | null>(null);
  // The starting directory is not known while the session connects.
  const isKnown = useSftpStore(({ currentPaths }) => currentPaths.has(sessionId));
  if (editedIn !== null && editedIn !== path) setEditedIn(null);

  const startEntry = (event: MouseEvent) => {
    if (!(event.target as Element).closest("button, [role='menu']")) setEditedIn(path);
  };
  const endEntry = (typed: string | null, keepsFocus: boolean) => {
    flushSync(() => setEditedIn(null));
    const isLost = keepsFocus && document.activeElement === document.body;
    if (isLost) box.current?.querySelector<HTMLElement>(".path-box__blank")?.focus();
    if (typed !== null) void handleEditPathSubmit(sessionId, typed);
  };
  const reload = () => {
    for (const directory of new Set([path, "/"])) void loadDir(directory);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: its blank button takes the keys
    <div ref={box} className="file-toolbar__box path-box" onClick={startEntry}>
      {editedIn === path ? (
        <PathField path={path} onEnd={endEntry} />
      ) : (
        <>
          <WorkbenchIconButton
            icon={<ArrowLeft />}
            tooltip={t("sftp.returnToParent")}
            disabled={path === "/"}
            onClick={goUp}
          />
          {isKnown && <Breadcrumb sessionId={sessionId} path={path} />}
          <button
            type="button"
            className="path-box__blank"
            aria-label={t("sftp.propPath")}
            onClick={() => setEditedIn(path)}
          />
          <WorkbenchIconButton icon={<RotateCw />} tooltip={t("sftp.reloadCurrentDir")} onClick={reload} />
        </>
      )}
    </div>
  );
}

/** Ends once: with the text by Enter or by leaving it, without by Escape. */
function PathField({ path, onEnd }: { path: string; onEnd(typed: string | null, keepsFocus: boolean): void }) {
  const t = useText();
  const input = useRef<HTMLInputElement>(null);
  const hasEnded = useRef(false);
  const { isComposing, ...composition } = useImeCompositionGuard();
  useBorrowedFocus(input, focusText);
  useLayoutEffect(
    () => () => {
      hasEnded.current = true;
    },
    [],
  );

  const end: typeof onEnd = (typed, keepsFocus) => {
    if (hasEnded.current) return;
    hasEnded.current = true;
    onEnd(typed, keepsFocus);
  };
  const handleKey = (event: KeyboardEvent<HTMLInputElement>) => {
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    end(event.key === "Enter" ? event.currentTarget.value : null, true);
  };

  return (
    <input
      {...composition}
      ref={input}
      className="file-toolbar__input"
      defaultValue={readableNames(path)}
      aria-label={t("sftp.propPath")}
      spellCheck={false}
      onKeyDown={handleKey}
      onBlur={({ currentTarget }) => {
        // The user may be copying a path from another window, and comes back to the field.
        if (document.activeElement !== currentTarget) end(currentTarget.value, false);
      }}
    />
  );
}
