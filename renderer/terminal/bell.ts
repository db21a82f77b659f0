import { useAppStore } from "../state/app-store.ts";
import { terminalSettings } from "./widget-options.ts";

const SHORTEST_BELL_INTERVAL_MS = 200;
const FLASH_MS = 180;
const TONE_HZ = 880;
const TONE_SECONDS = 0.08;

/** Answers a terminal's bell in its pane and, if the user wants that, aloud. */
export function createBell(pane: HTMLElement): () => void {
  let lastRungAt = Number.NEGATIVE_INFINITY;
  let flashTimer: ReturnType<typeof setTimeout> | undefined;
  return () => {
    const { bellEnabled, bellSound } = terminalSettings(useAppStore.getState());
    if (!bellEnabled || performance.now() - lastRungAt < SHORTEST_BELL_INTERVAL_MS) return;
    lastRungAt = performance.now();
    pane.classList.remove("is-ringing");
    void pane.offsetWidth; // forces a layout, so that a second bell restarts the animation
    pane.classList.add("is-ringing");
    clearTimeout(flashTimer);
    flashTimer = setTimeout(() => pane.classList.remove("is-ringing"), FLASH_MS);
    if (bellSound) playTerminalBellSound();
  };
}

let audio: AudioContext | undefined;

function playTerminalBellSound(): void {
  try {
    audio ??= new AudioContext();
    if (audio.state === "suspended") audio.resume().catch(() => {}); // refused until the user has pressed something
    const tone = new OscillatorNode(audio, { frequency: TONE_HZ });
    const volume = new GainNode(audio, { gain: 0.035 });
    volume.gain.exponentialRampToValueAtTime(0.0001, audio.currentTime + TONE_SECONDS);
    tone.connect(volume).connect(audio.destination);
    tone.start();
    tone.stop(audio.currentTime + TONE_SECONDS);
  } catch {
    // A computer without sound stays silent.
  }
}
