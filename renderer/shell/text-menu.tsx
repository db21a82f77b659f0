import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { ContextMenu, ContextMenuItem, keepInsideWindow } from "../kit/context-menu.tsx";
import { useText } from "../texts/index.ts";
import { paste } from "./paste.ts";

interface TextMenuState {
  position: { left: number; top: number };
  canCopy: boolean;
  canEdit: boolean;
}

/**
 * Cut, Copy and Paste for a field, an editor or selected text that has no menu of its own. Rendered once per window.
 */
export function TextMenuHost() {
  const [menu, setMenu] = useState<TextMenuState | null>(null);
  // The listener is registered when the window starts, and so runs before that of a question, which would otherwise be
  // cancelled by the Escape that closes the menu.
  const closeByKey = useEffectEvent((event: KeyboardEvent) => {
    if (!menu) return;
    if (event.key === "Escape") keepToMenu(event);
    setMenu(null);
  });
  useEffect(() => {
    const open = (event: MouseEvent) => setMenu(event.defaultPrevented ? null : menuFor(event));
    const listeners = new AbortController();
    const { signal } = listeners;
    window.addEventListener("contextmenu", open, { signal });
    window.addEventListener("keydown", (event) => closeByKey(event), { capture: true, signal });
    return () => listeners.abort();
  }, []);
  return menu && <TextMenu {...menu} onClose={() => setMenu(null)} />;
}

function keepToMenu(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** Returns null for the menu key, because the keyboard has its own keys for all three. */
function menuFor({ target, button, clientX: left, clientY: top }: MouseEvent): TextMenuState | null {
  if (!(target instanceof Element) || button < 0) return null;
  const selection = document.getSelection();
  const field = target.closest("input:read-write, textarea:read-write, [contenteditable='true']");
  const canEdit = field?.matches(":focus:not([aria-readonly='true'])") ?? false;
  const isOnSelection = target.matches(":focus") || selection?.containsNode(target, true) === true;
  const canCopy = isOnSelection && `${selection}` !== "" && !target.matches("[type='password']");
  return canEdit || canCopy ? { position: { left, top }, canCopy, canEdit } : null;
}

/** It never takes the focus: the text would lose its selection, and some fields end when they are left. */
function TextMenu({ position, canCopy, canEdit, onClose }: TextMenuState & { onClose(): void }) {
  const t = useText();
  const element = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (element.current) keepInsideWindow(element.current);
  });
  useEffect(() => {
    const press = (event: MouseEvent) =>
      element.current?.contains(event.target as Node) ? keepToMenu(event) : onClose();
    const listeners = new AbortController();
    const options = { capture: true, signal: listeners.signal };
    window.addEventListener("mousedown", press, options);
    window.addEventListener("focusout", onClose, options);
    return () => listeners.abort();
  }, [onClose]);

  const closeAfter = (action: () => unknown) => () => {
    void action();
    onClose();
  };
  return (
    <ContextMenu ref={element} autoFocus={false} style={position} onClose={onClose}>
      <ContextMenuItem disabled={!canCopy || !canEdit} onClick={closeAfter(() => document.execCommand("cut"))}>
        {t("sftp.cutAction")}
      </ContextMenuItem>
      <ContextMenuItem disabled={!canCopy} onClick={closeAfter(() => document.execCommand("copy"))}>
        {t("sftp.copy")}
      </ContextMenuItem>
      <ContextMenuItem disabled={!canEdit} onClick={closeAfter(paste)}>
        {t("terminal.paste")}
      </ContextMenuItem>
    </ContextMenu>
  );
}
