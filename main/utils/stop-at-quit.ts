import { runCleanups } from "./scope.ts";

/** The services end in this order. Those of one stage end together, and none waits for a failed one. */
const STAGES = ["monitors", "services", "tunnels", "sessions", "files"] as const;
type Stage = (typeof STAGES)[number];

const services: { stage: Stage; stop: () => unknown }[] = [];

/** Has a service stopped when the application quits. */
export function stopAtQuit(stage: Stage, stop: () => unknown): void {
  services.push({ stage, stop });
}

export async function cleanupBeforeQuit(): Promise<void> {
  for (const stage of STAGES) {
    const stops = services.filter((service) => service.stage === stage).map(({ stop }) => stop);
    await runCleanups(`stopping ${stage} at quit`, stops);
  }
}
