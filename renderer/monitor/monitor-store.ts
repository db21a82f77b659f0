import { create } from "zustand";
import {
  isProcessChannelProblem,
  type MonitorData,
  type MonitorUnavailableReason,
} from "../../bridge/records/monitoring.ts";
import { EMPTY_HISTORY, type HistoryUpdate, type MonitorHistory, nextNetworkBarId, updateHistory } from "./history.ts";

export interface MonitorBatchEntry {
  sessionId: string;
  payload: HistoryUpdate;
}

/** Every map is by session id, and is replaced only when one of its entries changes. */
export interface MonitorState {
  monitorData: ReadonlyMap<string, MonitorData>;
  /** The CPU timestamp of the newest frame. A record that brings only processes or GPUs does not advance it. */
  lastFrameAt: ReadonlyMap<string, number>;
  channelProblem: ReadonlyMap<string, MonitorUnavailableReason>;
  sessionHistory: ReadonlyMap<string, MonitorHistory>;
  lastWindowMoveEndAt: number;
  /** One write for all sessions; at most one entry for each. */
  ingestMonitorDataBatch(entries: readonly MonitorBatchEntry[]): void;
  clearMonitorData(sessionId: string): void;
  /** For a lost link: by the next one, the server may have started again, and a pid may belong to another process. */
  dropProcessList(sessionId: string): void;
  setChannelProblem(sessionId: string, reason?: MonitorUnavailableReason): void;
  markWindowMoveEnd(): void;
  /** Restarts the chart with the interface's current rates. */
  setSelectedIface(sessionId: string, name: string): void;
  getSessionHistory(sessionId: string): MonitorHistory;
}

type SessionMaps = Pick<MonitorState, "monitorData" | "lastFrameAt" | "channelProblem" | "sessionHistory">;
type EntryOf<Name extends keyof SessionMaps> =
  SessionMaps[Name] extends ReadonlyMap<string, infer Entry> ? Entry : never;
type SetEntry = <Name extends keyof SessionMaps>(map: Name, sessionId: string, entry?: EntryOf<Name>) => void;

export const useMonitorStore = create<MonitorState>((set, get) => {
  /** Copies a map at its first change, and notifies nobody when there is none. An entry left out is removed. */
  function write(edit: (setEntry: SetEntry) => void): void {
    const changed: Partial<Record<keyof SessionMaps, Map<string, unknown>>> = {};
    edit((name, sessionId, entry) => {
      const stored: ReadonlyMap<string, unknown> = get()[name];
      if (stored.get(sessionId) === entry) return;
      const copy = changed[name] ?? new Map(stored);
      changed[name] = copy;
      if (entry === undefined) copy.delete(sessionId);
      else copy.set(sessionId, entry);
    });
    if (Object.keys(changed).length > 0) set(changed as Partial<SessionMaps>);
  }

  function ingest({ sessionId, payload }: MonitorBatchEntry, setEntry: SetEntry): void {
    const { lastFrameAt, channelProblem, getSessionHistory } = get();
    const { cpu } = payload.data;
    // Not only a later one: the system's clock may be set back.
    const isNewFrame = cpu.timestamp > 0 && cpu.timestamp !== lastFrameAt.get(sessionId);
    if (isNewFrame) setEntry("lastFrameAt", sessionId, cpu.timestamp);
    const isProblemOver = isProcessChannelProblem(channelProblem.get(sessionId)) ? payload.hasNewProcesses : isNewFrame;
    if (isProblemOver) setEntry("channelProblem", sessionId);
    setEntry("monitorData", sessionId, payload.data);
    const history = updateHistory(getSessionHistory(sessionId), payload);
    if (history !== EMPTY_HISTORY) setEntry("sessionHistory", sessionId, history);
  }

  return {
    monitorData: new Map(),
    lastFrameAt: new Map(),
    channelProblem: new Map(),
    sessionHistory: new Map(),
    lastWindowMoveEndAt: 0,
    ingestMonitorDataBatch: (entries) =>
      write((setEntry) => {
        for (const entry of entries) ingest(entry, setEntry);
      }),
    clearMonitorData: (sessionId) =>
      write((setEntry) => {
        for (const map of ["monitorData", "lastFrameAt", "channelProblem", "sessionHistory"] as const) {
          setEntry(map, sessionId);
        }
      }),
    dropProcessList: (sessionId) => {
      const history = get().sessionHistory.get(sessionId);
      const changed = history && { ...history, rawTopProcesses: [], hasProcessSnapshot: false };
      write((setEntry) => setEntry("sessionHistory", sessionId, changed));
    },
    setChannelProblem: (sessionId, reason) => {
      const known = get().channelProblem.get(sessionId);
      // Where no figures come at all, the missing process list is nothing new.
      const isKnown = isProcessChannelProblem(reason) && known !== undefined && !isProcessChannelProblem(known);
      if (!isKnown) write((setEntry) => setEntry("channelProblem", sessionId, reason));
    },
    markWindowMoveEnd: () => set({ lastWindowMoveEndAt: Date.now() }),
    setSelectedIface: (sessionId, name) => {
      const history = get().getSessionHistory(sessionId);
      if (history.selectedIface === name) return;
      const interfaces = get().monitorData.get(sessionId)?.network.interfaces;
      const rates = interfaces?.find((candidate) => candidate.name === name);
      const netBars = rates
        ? [{ id: nextNetworkBarId(), iface: name, rx: Math.max(rates.rxRate, 0), tx: Math.max(rates.txRate, 0) }]
        : [];
      write((setEntry) => setEntry("sessionHistory", sessionId, { ...history, selectedIface: name, netBars }));
    },
    getSessionHistory: (sessionId) => get().sessionHistory.get(sessionId) ?? EMPTY_HISTORY,
  };
});
