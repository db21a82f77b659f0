import { randomUUID } from "node:crypto";
import { IPC_CHANNELS } from "../../../bridge/catalogue.ts";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import type { ExternalSessionTab, ExternalTabPayload, WholeTabState } from "../../../bridge/records/windows.ts";
import type { AppWindow } from "../../../desktop/types.ts";
import { sessionAccess } from "../../ipc/access.ts";
import { notifySessionHandedOff, type SessionHandoff, sessionHandoffs } from "../../ipc/hand-off.ts";
import { cancelSftpListStreamsForSessionOwner } from "../../ipc/listings.ts";
import { sendToPage, windowScope } from "../../ipc/pages.ts";
import { sshManager } from "../../ssh/manager.ts";
import { sessionScope } from "../../ssh/scopes.ts";
import { attachSshWindowListeners, endSession, keepSessionOutput, slowDownFloods } from "../../ssh/session-handlers.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { Scope } from "../../utils/scope.ts";
import { keepTabState } from "./page-reload.ts";

/** The time limit for each step of the move. A slow computer may need longer for the whole move. */
const STALL_TIMEOUT_MS = 20_000;
const timeoutFailure = () => coreFailure("新窗口没能在 20 秒内就绪，请重试（多次失败可重启应用）", { kind: "timeout" });

/** The moves in progress, by hand-off id. */
export const pendingWindowHandoffs = new Map<string, PendingWindowHandoff>();

/**
 * The move of one tab to another window. It either succeeds, when the target reports that it shows the tab, or fails,
 * and the source keeps the tab.
 *
 * The source continues to show a session until the target is ready for it. Then the session's output is held back, the
 * source sends the tab's state, and the target becomes the owner. At the end, the output goes to the window that has
 * the tab.
 */
export class PendingWindowHandoff implements SessionHandoff {
  readonly id = randomUUID();
  readonly tab: ExternalTabPayload;
  readonly source: AppWindow;
  /** Completes when the move has ended, with the reason if it has failed. */
  readonly outcome: Promise<Error | undefined>;
  readonly #outcome = Promise.withResolvers<Error | undefined>();
  readonly #claimed = Promise.withResolvers<void>();
  readonly #scope = new Scope("tab hand-off");
  #target: AppWindow | undefined;
  #isHeld = false;
  #timer: NodeJS.Timeout | undefined;
  #state: WholeTabState | undefined;

  constructor(source: AppWindow, tab: ExternalTabPayload) {
    if (tab.kind === "session" && sessionHandoffs.has(tab.sessionId)) throw coreFailure("该标签正在移动");
    this.source = source;
    this.tab = tab;
    this.outcome = this.#outcome.promise;
    pendingWindowHandoffs.set(this.id, this);
    this.#scope.defer(() => pendingWindowHandoffs.delete(this.id));
    this.#noteProgress();
    this.#scope.defer(() => clearTimeout(this.#timer));
    this.#scope.defer(slowDownFloods());
    if (tab.kind !== "session") return;

    sessionHandoffs.set(tab.sessionId, this);
    this.#scope.defer(() => sessionHandoffs.delete(tab.sessionId));
    this.#scope.defer(sessionScope(tab.sessionId).defer(() => this.fail(coreFailure("该标签已关闭"))));
    // The source is not needed any more once it has sent the tab's state.
    this.#whenGone(source, "documentGone", () => this.#state || this.fail(coreFailure("原窗口已关闭")));
  }

  get targetWindowId(): number | undefined {
    return this.#target?.id;
  }

  /** The tab's state, once the source has sent it. */
  get state(): WholeTabState | undefined {
    return this.#state;
  }

  get isPending(): boolean {
    return !this.#scope.isEnded;
  }

  #noteProgress(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.fail(timeoutFailure()), STALL_TIMEOUT_MS);
  }

  setTarget(window: AppWindow): void {
    this.#target = window;
    this.#noteProgress();
    this.#scope.defer(window.on("fileRequested", () => this.#noteProgress()));
    this.#whenGone(window, "crashed", () => this.fail(coreFailure("目标窗口在显示标签前已关闭")));
    this.#scope.defer(window.on("loadFailed", (reason) => this.fail(new Error(reason))));
  }

  async claim(): Promise<void> {
    if (this.tab.kind === "session" && this.isPending && !this.#isHeld) {
      this.#isHeld = true;
      this.#noteProgress();
      keepSessionOutput(this.tab.sessionId);
      sendToPage(this.source.id, IPC_CHANNELS.SYSTEM_TAB_STATE_REQUESTED, this.id, this.tab);
    }
    const failure = await Promise.race([this.#claimed.promise, this.outcome]);
    if (failure) throw failure;
  }

  receiveState(state: WholeTabState): void {
    if (this.tab.kind !== "session" || !this.#target || !this.#isHeld || this.#state) return;
    const { sessionId } = this.tab;
    this.#state = state;
    this.#noteProgress();
    cancelSftpListStreamsForSessionOwner(sessionId, this.source.id);
    sessionAccess.transfer(sessionId, this.#target.id);
    notifySessionHandedOff(sessionId, this.#target.id);
    this.#claimed.resolve();
  }

  /** Call this when the target shows the tab. The source then removes it. */
  complete(): void {
    if (!this.isPending || !this.#target) return;
    if (this.tab.kind === "session") {
      if (!this.#state) return; // the target cannot show a session that it has not claimed
      // The target saves its own copies only later, and may crash before that.
      keepTabState(this.tab.sessionId, this.#target.id, this.#state);
      handSessionTo(this.tab.sessionId, this.#target);
    }
    sendToPage(this.source.id, IPC_CHANNELS.SYSTEM_EXTERNAL_TAB_CONSUMED, this.tab);
    this.#end();
  }

  fail(error: Error): void {
    if (!this.isPending) return;
    debugLog("reattach", `hand-off ${this.id} failed: ${error.message}`);
    if (this.tab.kind === "session" && this.#isHeld) this.#giveBack(this.tab);
    this.#end(error);
  }

  #giveBack(tab: ExternalSessionTab): void {
    const { sessionId } = tab;
    if (this.#target) {
      cancelSftpListStreamsForSessionOwner(sessionId, this.#target.id);
      sendToPage(this.#target.id, IPC_CHANNELS.SYSTEM_TAB_HANDOFF_FAILED, tab);
    }
    if (sessionScope(sessionId).isEnded) return;
    if (this.source.isDestroyed) {
      endSession(sessionId).catch((error) => debugLog("reattach", messageOf(error)));
      return;
    }
    sendToPage(this.source.id, IPC_CHANNELS.SYSTEM_TAB_HANDOFF_FAILED, tab);
    handSessionTo(sessionId, this.source);
  }

  #end(failure?: Error): void {
    void this.#scope.end();
    this.#outcome.resolve(failure);
  }

  /**
   * Calls the listener on the event and when the window closes. The window's scope is used for the latter, because it
   * ends before the sessions of the window do, so that they can still be given back.
   */
  #whenGone(window: AppWindow, event: "documentGone" | "crashed", listener: () => unknown): void {
    this.#scope.defer(windowScope(window.id).defer(listener));
    this.#scope.defer(window.on(event, listener));
  }
}

function handSessionTo(sessionId: string, window: AppWindow): void {
  attachSshWindowListeners(sessionId, window.id);
  notifySessionHandedOff(sessionId, window.id);
  // The question about the host key may have been shown in the window that the tab has left.
  sshManager.repeatQuestion(sessionId);
}
