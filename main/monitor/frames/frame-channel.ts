import { kindOf } from "../../../bridge/error-kinds.ts";
import type { MonitorUnavailableReason } from "../../../bridge/records/monitoring.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { indexOfMarker } from "../markers.ts";
import type { MonitorServices } from "../services.ts";
import { extractMonitorFrames, type MonitorFrame } from "./frame-format.ts";
import { type FrameFigures, FrameParser } from "./frame-parser.ts";
import { FRAME_MONITOR_COMMAND, NO_PROC_MARKER } from "./frame-script.ts";

const MONITOR_SHELL_RETRY_MS = 1500;
const MONITOR_SHELL_MAX_ATTEMPTS = 3;
const SHELL_BUFFER_MAX = 512 * 1024;
const LOGGED_CHUNKS = 2;
/**
 * How many frames are accepted beyond one per second, since some arrive late. The limit keeps a server that sends a
 * flood of frames from making the windows redraw all the time.
 */
const MAX_LATE_FRAMES = 3;

export interface FrameChannelEvents {
  onOpen(): void;
  onFigures(figures: FrameFigures): void;
  onProblem(reason: MonitorUnavailableReason): void;
}

/** Runs the frame script on an SSH channel of the session, and parses what it prints. */
export class FrameChannel {
  /**
   * When a frame was last parsed, or when data was last buffered while a window was being moved. Before that, when the
   * channel was asked to open; 0 if it never was.
   */
  lastDataAt = 0;
  isOpen = false;
  hasParsedFrame = false;
  readonly #sessionId: string;
  readonly #services: MonitorServices;
  readonly #events: FrameChannelEvents;
  readonly #parser = new FrameParser();
  #buffer = "";
  #chunkCount = 0;
  /** When the buffered frames were last read. Reading pauses while a window is being moved, so many may be waiting. */
  #framesReadAt = performance.now();
  #isClosed = false;
  #retryTimer: NodeJS.Timeout | undefined;
  #unsubscribes: (() => void)[] = [];

  constructor(sessionId: string, services: MonitorServices, events: FrameChannelEvents) {
    this.#sessionId = sessionId;
    this.#services = services;
    this.#events = events;
  }

  open(): void {
    this.lastDataAt = performance.now();
    void this.#attemptOpen(1);
  }

  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#retryTimer);
    for (const unsubscribe of this.#unsubscribes) unsubscribe();
    this.#services.ssh.monitorShellClose(this.#sessionId);
  }

  async #attemptOpen(attempt: number): Promise<void> {
    const { ssh } = this.#services;
    try {
      await ssh.monitorShellOpen(this.#sessionId, FRAME_MONITOR_COMMAND);
    } catch (error) {
      if (this.#isClosed) return;
      debugLog("monitor", `shell open failed: ${messageOf(error)}`);
      if (kindOf(error) === "unsupported") {
        this.#events.onProblem("remote-shell-unsupported");
      } else if (attempt < MONITOR_SHELL_MAX_ATTEMPTS && ssh.isConnected(this.#sessionId)) {
        this.#retryTimer = setTimeout(() => void this.#attemptOpen(attempt + 1), MONITOR_SHELL_RETRY_MS * attempt);
      } else {
        this.#events.onProblem("shell-open-failed");
      }
      return;
    }
    if (this.#isClosed) return;
    this.isOpen = true;
    // Subscribe only after opening: no data has been missed yet, and an earlier listener could receive the close event
    // of the previous channel.
    this.#unsubscribes = [
      ssh.onMonitorShellData(this.#sessionId, (chunk) => this.#receive(chunk)),
      ssh.onMonitorShellClose(this.#sessionId, () => {
        if (!this.hasParsedFrame) this.#events.onProblem("shell-closed");
      }),
    ];
    this.#events.onOpen();
  }

  #receive(chunk: string): void {
    if (++this.#chunkCount <= LOGGED_CHUNKS) {
      const start = chunk.slice(0, 160).replaceAll("\r", "\\r").replaceAll("\n", "\\n");
      debugLog("monitor", `shell chunk of ${chunk.length} characters: ${start}`);
    }
    let buffer = this.#buffer + chunk;
    if (indexOfMarker(buffer, NO_PROC_MARKER) >= 0) this.#events.onProblem("no-valid-frames");
    if (this.#services.isWindowMoving()) {
      this.lastDataAt = performance.now();
    } else {
      const { frames, rest } = extractMonitorFrames(buffer);
      const secondsSinceLast = Math.floor((performance.now() - this.#framesReadAt) / 1000);
      this.#framesReadAt = performance.now();
      for (const frame of frames.slice(-secondsSinceLast - MAX_LATE_FRAMES)) this.#parse(frame);
      buffer = rest;
    }
    this.#buffer = buffer.slice(-SHELL_BUFFER_MAX);
  }

  #parse(frame: MonitorFrame): void {
    try {
      const figures = this.#parser.parseMonitorFrame(frame);
      if (!figures) return;
      this.lastDataAt = performance.now();
      this.hasParsedFrame = true;
      const { dtMs, warm } = frame.meta;
      const usage = `cpu=${figures.cpu.usage} mem=${figures.memory.usagePercent}`;
      debugLog("monitor", `onData called, ${usage} dt=${dtMs}ms warm=${warm}`);
      this.#events.onFigures(figures);
    } catch (error) {
      debugLog("monitor", `parse frame error: ${messageOf(error)}`);
    }
  }
}
