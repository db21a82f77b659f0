import { kindOf } from "../../../bridge/error-kinds.ts";
import { getCurrentPath } from "../../remote-fs/active-session.ts";
import { basename, isInside, joinSftpPath } from "../../remote-fs/paths.ts";
import { remotePathExists } from "../../remote-fs/remote-target.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { notify, notifyWhile } from "../../state/notify.ts";
import { NONE } from "../../state/remote-files.ts";
import { countChange } from "../../state/running-changes.ts";
import { type SftpState, useSftpStore } from "../../state/sftp-store.ts";
import { t } from "../../texts/index.ts";
import type { PasteConflict, PasteConflictAction } from "../../transfers/questions.ts";
import { type Batch, type Begin, runBatch } from "./batches.ts";
import { copyEntry, findFreePathBeside } from "./copy-entry.ts";
import { makeCopyName } from "./names.ts";
import { notifyRemark, whyOf } from "./outcomes.ts";
import { ask } from "./questions.ts";
import { distrustListings, parentsOf, reloadDirectories, showMoved } from "./show-changes.ts";

/** What a session has cut or copied; never both. */
export function clipboardOf({ cutPaths, copyPaths }: SftpState, sessionId: string): readonly string[] {
  const cut = cutPaths.get(sessionId);
  return cut?.length ? cut : (copyPaths.get(sessionId) ?? NONE);
}

/** The session whose entries were cut or copied last. */
let lastSource = "";

export function putOnClipboard(sessionId: string, paths: readonly string[], purpose: "cut" | "copy"): void {
  lastSource = sessionId;
  setClipboard(sessionId, [...paths], purpose === "cut");
  const hint = t("sftp.pasteHint", { count: paths.length });
  notify("success", `${t(purpose === "cut" ? "sftp.cut" : "sftp.copied")} ${hint}`);
}

function setClipboard(sessionId: string, paths: readonly string[], isCut: boolean): void {
  const { setCutPaths, setCopyPaths } = useSftpStore.getState();
  setCutPaths(sessionId, isCut ? paths : NONE);
  setCopyPaths(sessionId, isCut ? NONE : paths);
}

/** The name of the tab to whose clipboard the user has added since he used that of this session. */
function newerClipboard(sessionId: string): string | undefined {
  const { sessions } = useConnectionStore.getState();
  const isNewer = lastSource !== sessionId && clipboardOf(useSftpStore.getState(), lastSource).length > 0;
  return isNewer ? sessions.get(lastSource)?.connectionName : undefined;
}

export const reactsToPasteKey = (sessionId: string): boolean =>
  clipboardOf(useSftpStore.getState(), sessionId).length > 0 || newerClipboard(sessionId) !== undefined;

/**
 * Pastes into the current directory. The menu says how much it would paste, but who has just copied something in another
 * tab means that, and not what he has forgotten here.
 */
export async function pasteByKey(sessionId: string): Promise<void> {
  const name = newerClipboard(sessionId);
  if (name === undefined) await paste(sessionId, getCurrentPath(sessionId));
  else notify("info", t("sftp.copiedInOtherTab", { name }));
}

/** A second Ctrl+V during a slow paste must not paste the same list again. */
const listsInFlight = new WeakSet<readonly string[]>();

/** Moves or copies the clipboard's entries into a directory. What was not handled stays for another try. */
export async function paste(sessionId: string, directory: string): Promise<void> {
  const state = useSftpStore.getState();
  const paths = clipboardOf(state, sessionId);
  if (paths.length === 0 || listsInFlight.has(paths)) return;
  await runPaste(sessionId, { kind: "paste", paths, directory, isMove: paths === state.cutPaths.get(sessionId) });
}

type Paste = Extract<Batch, { kind: "paste" }>;

export async function runPaste(sessionId: string, batch: Paste): Promise<void> {
  const { paths: sources, directory, isMove } = batch;
  listsInFlight.add(sources);
  const running = t(isMove ? "sftp.movingItems" : "sftp.copyingItems", { count: sources.length });
  const { targets, failed, hasLeft, isCancelled } = await notifyWhile(
    running,
    countChange(sessionId, placeAll(sessionId, batch)),
  );
  listsInFlight.delete(sources);

  const kept = sources.filter((source) => !targets.has(source));
  const present = clipboardOf(useSftpStore.getState(), sessionId);
  // The user may have cut or copied something else meanwhile. After a move of the tab, the clipboard is empty.
  if (!hasLeft && (present === sources || present.length === 0)) setClipboard(sessionId, kept, isMove);
  if (kept.length > 0 && !isCancelled) {
    const notDone = t(isMove ? "sftp.itemsNotMoved" : "sftp.itemsNotCopied", { count: kept.length });
    notify("warning", notDone + whyOf(failed));
  }
  if (targets.size > 0) notify("success", `${t(isMove ? "sftp.moved" : "sftp.copied")} ${targets.size} → ${directory}`);

  distrustListings(sessionId, [...targets.values()]);
  const currentPath = getCurrentPath(sessionId);
  const changed = [directory, ...(isMove ? parentsOf(sources) : [])];
  // The current directory may be inside one that was replaced.
  if (isInside(currentPath, directory)) changed.push(currentPath);
  await reloadDirectories(sessionId, changed);
}

/** `targets` says where each source that was handled has gone. */
async function placeAll(sessionId: string, batch: Paste) {
  const { directory, isMove } = batch;
  const targets = new Map<string, string>();

  async function askPasteConflict(conflict: PasteConflict): Promise<PasteConflictAction> {
    const { standing } = batch;
    // Who replaces files has not agreed to lose all that is in a folder.
    const isAgreed = standing?.action !== "overwrite" || standing.isFolder || !conflict.isFolder;
    if (standing && isAgreed) return standing.action;
    const { action, appliesToAll } = await ask.pasteConflict(conflict);
    if (appliesToAll || action === "cancel") batch.standing = { action, isFolder: conflict.isFolder };
    return action;
  }

  async function place(source: string, begin: Begin, attempt = 1): Promise<void> {
    if (batch.standing?.action === "cancel") return;
    const name = basename(source);
    let target = joinSftpPath(directory, name);
    const info = await window.zyravik.sftp.pathInfo(sessionId, target);
    const conflict = { sessionId, targetPath: target, isFolder: info.kind === "directory" };
    const action = remotePathExists(info) && (await askPasteConflict(conflict));
    if (action === "skip" || action === "cancel") return;
    if (action === "rename") target = await findFreePathBeside(sessionId, target, makeCopyName);
    const policy = action === "overwrite" ? "replace" : "error";
    try {
      if (isMove) {
        notifyRemark(await begin(() => window.zyravik.sftp.rename(sessionId, source, target, policy)));
        showMoved(sessionId, source, target);
      } else await copyEntry(sessionId, source, target, policy, begin);
      targets.set(source, target);
    } catch (error) {
      // Somebody else has written to the target since the user was asked, or before he had to be.
      if (kindOf(error) !== "target-changed" || attempt > 1) throw error;
      await place(source, begin, attempt + 1);
    }
  }
  const { failed, hasLeft } = await runBatch(sessionId, batch, place);
  return { targets, failed, hasLeft, isCancelled: hasLeft || batch.standing?.action === "cancel" };
}
