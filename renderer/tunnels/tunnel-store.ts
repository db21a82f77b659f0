import { createStore } from "zustand";
import type { ListedTunnel, TunnelConfig } from "../../bridge/records/connections.ts";
import { notify, notifyFailure } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { t } from "../texts/index.ts";

/** A lost link reports every forward on its own. */
const RELOAD_DELAY_MS = 200;

export interface TunnelState {
  /** As the core last listed them; none before its first answer. */
  tunnels: ListedTunnel[] | null;
  /** The rules with a start, stop or delete in flight. */
  pendingTunnelIds: readonly string[];
  /** Loads the list, and again after status events, until the function returned is called. */
  follow(): () => void;
  /** Returns whether the rule was created, and started if it starts by itself. */
  create(rule: TunnelConfig): Promise<boolean>;
  /** Stops a forward that runs or waits, and starts any other. */
  toggle(rule: ListedTunnel): Promise<void>;
  remove(rule: TunnelConfig): Promise<void>;
}

/** The forwards of one session, for as long as a dialog shows them. Every failure is shown as a notice. */
export function createTunnelStore(sessionId: string) {
  const { tunnel } = window.zyravik;

  return createStore<TunnelState>()((set, get) => {
    async function load(): Promise<void> {
      try {
        set({ tunnels: await tunnel.list(sessionId) });
      } catch (error) {
        notifyFailure("tunnelManager.loadTunnelFailed", error);
        set({ tunnels: get().tunnels ?? [] });
      }
    }

    /** Does nothing while another action on the rule is in flight. */
    async function actOn(id: string, action: () => Promise<void>): Promise<void> {
      if (get().pendingTunnelIds.includes(id)) return;
      set({ pendingTunnelIds: [...get().pendingTunnelIds, id] });
      await action();
      set({ pendingTunnelIds: get().pendingTunnelIds.filter((other) => other !== id) });
    }

    const showActive = (id: string, active: boolean) =>
      set({ tunnels: get().tunnels?.map((rule) => (rule.id === id ? { ...rule, active } : rule)) });

    return {
      tunnels: null,
      pendingTunnelIds: [],
      follow() {
        let timer: ReturnType<typeof setTimeout> | undefined;
        const unsubscribe = tunnel.onStatusChange(() => {
          clearTimeout(timer);
          timer = setTimeout(load, RELOAD_DELAY_MS);
        });
        void load();
        return () => {
          clearTimeout(timer);
          unsubscribe();
        };
      },
      async create(rule) {
        try {
          await tunnel.create(sessionId, rule);
          notify("success", t("tunnelManager.tunnelCreated"));
          return true;
        } catch (error) {
          notifyFailure("tunnelManager.createTunnelFailed", error);
          // A rule that could not start is kept, and its name would be taken at the next attempt.
          await tunnel.remove(sessionId, rule.id).catch((failure) => logFailure("tunnels", failure));
          return false;
        } finally {
          await load();
        }
      },
      toggle: ({ id, active, isWaiting }) =>
        actOn(id, async () => {
          const isOn = active || isWaiting;
          showActive(id, !isOn);
          try {
            await (isOn ? tunnel.stop(sessionId, id) : tunnel.start(sessionId, id));
            await load();
          } catch (error) {
            showActive(id, active);
            notifyFailure(isOn ? "tunnelManager.stopTunnelFailed" : "tunnelManager.startTunnelFailed", error);
          }
        }),
      remove: ({ id }) =>
        actOn(id, async () => {
          try {
            await tunnel.remove(sessionId, id);
            notify("success", t("tunnelManager.tunnelDeleted"));
            await load();
          } catch (error) {
            notifyFailure("tunnelManager.deleteTunnelFailed", error);
          }
        }),
    };
  });
}
