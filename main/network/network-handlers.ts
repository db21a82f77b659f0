/*
 * Answers a page's requests for pings, traces and address locations, and streams trace results
 * back as events. Each page has at most one current trace, kept by window id. A new trace, a page
 * that goes away and quitting all end the old one through `stopTrace`, and each event is checked
 * against the current trace just before it is sent.
 */
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerHandle } from "../ipc/frame.ts";
import { onDocumentGone, sendToPage } from "../ipc/pages.ts";
import { fetchWithSystemProxy, reloadSystemProxy } from "../utils/http.ts";
import { stopAtQuit } from "../utils/stop-at-quit.ts";
import { isLookupTarget } from "./geo/addresses.ts";
import { geoipLookup, geoipLookupWithFallback } from "./geo/lookup.ts";
import { localPing } from "./local-ping.ts";
import { requireHost } from "./local-programs.ts";
import { cancelTrace, localTraceStreaming } from "./local-trace.ts";

const MAX_HOPS = 20;

/**
 * The current trace of each page. The events carry no trace id, so a page receives only those of its latest trace, and
 * none after it has stopped that trace.
 */
const currentTraces = new Map<number, { id: string }>();

export function registerNetworkIpcHandlers(): void {
  registerHandle(IPC_CHANNELS.SYSTEM_LOCAL_PING, (_, host) => localPing(requireHost(host)));
  registerHandle(IPC_CHANNELS.SYSTEM_LOCAL_TRACE_START, ({ windowId }, host) => startTrace(windowId, host));
  registerHandle(IPC_CHANNELS.SYSTEM_LOCAL_TRACE_STOP, ({ windowId }, traceId) => {
    // A late stop for an older trace must not silence the newer one, so the entry goes only if the
    // ids match.
    if (currentTraces.get(windowId)?.id === traceId) currentTraces.delete(windowId);
    cancelTrace(traceId);
  });
  registerHandle(IPC_CHANNELS.SYSTEM_GEOIP_LOOKUP, (_, address) => {
    if (!isLookupTarget(address)) throw new Error("Invalid IP address");
    reloadSystemProxy();
    return geoipLookupWithFallback(address, fetchWithSystemProxy, { useCache: false });
  });
  onDocumentGone(stopTrace);
  stopAtQuit("monitors", () => [...currentTraces.keys()].map(stopTrace));
}

function startTrace(windowId: number, host: string): string {
  stopTrace(windowId);
  reloadSystemProxy();
  // Entered in the map before its id is known. Events are matched by this object's identity, not
  // by the id.
  const trace = { id: "" };
  currentTraces.set(windowId, trace);

  // Locations are looked up concurrently, but the hops are sent in the order of the route.
  let sent: Promise<void> = Promise.resolve();
  // Each event waits for its own value and for the event before it: if hop 2 is located before hop
  // 1, it is held until hop 1 has gone out. The closing event queues the same way, so it cannot
  // overtake a slow lookup.
  const sendInOrder = <Value>(pending: Promise<Value> | Value, send: (value: Value) => unknown) => {
    sent = Promise.all([pending, sent]).then(([value]) => {
      if (currentTraces.get(windowId) === trace) send(value);
    });
  };
  trace.id = localTraceStreaming(
    host,
    MAX_HOPS,
    (hop) =>
      sendInOrder(hop.ip === "*" ? null : geoipLookup(hop.ip, fetchWithSystemProxy), (geo) =>
        sendToPage(windowId, IPC_CHANNELS.SYSTEM_LOCAL_TRACE_DATA, geo ? { ...hop, geo } : hop),
      ),
    (hasHops, reason) =>
      sendInOrder(hasHops, () => sendToPage(windowId, IPC_CHANNELS.SYSTEM_LOCAL_TRACE_DONE, hasHops, reason)),
  );
  return trace.id;
}

function stopTrace(windowId: number): void {
  const trace = currentTraces.get(windowId);
  // Removed before the program is killed, so that the events its end still causes find no current
  // trace.
  currentTraces.delete(windowId);
  if (trace) cancelTrace(trace.id);
}
