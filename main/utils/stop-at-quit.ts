import { runCleanups } from "./scope.ts";

/**
 * The stages in which services are stopped. Services of one stage are stopped together, and a failure does not affect
 * the others. In the stage "repairs", interrupted operations record what has to be cleaned up on their servers.
 */
const STAGES = ["monitors", "services", "tunnels", "sessions", "repairs", "files"] as const;
type Stage = (typeof STAGES)[number];

const services: { stage: Stage; stop: () => unknown }[] = [];

/** Registers a function that stops a service when the application quits. */
export function stopAtQuit(stage: Stage, stop: () => unknown): void {
  services.push({ stage, stop });
}

export async function cleanupBeforeQuit(): Promise<void> {
  for (const stage of STAGES) {
    const stops = services.filter((service) => service.stage === stage).map(({ stop }) => stop);
    await runCleanups(`stopping ${stage} at quit`, stops);
  }
}
