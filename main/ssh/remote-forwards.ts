import { kindOf } from "../../bridge/error-kinds.ts";
import type { SessionRequests } from "./requests.ts";

const ANSWER_TIMEOUT_MS = 10_000;

/** Listeners on the server. The worker joins their connections to addresses on this side. */
export function createRemoteForwards(requests: SessionRequests) {
  const unlistenForward = (sessionId: string, bindAddr: string, bindPort: number): Promise<void> =>
    requests.send(sessionId, { type: "unlistenForward", bindAddr, bindPort }, ANSWER_TIMEOUT_MS);

  return {
    /** Returns the port that the server has opened. */
    async listenForward(
      sessionId: string,
      bindAddr: string,
      bindPort: number,
      targetHost: string,
      targetPort: number,
    ): Promise<number> {
      const request = { type: "listenForward", bindAddr, bindPort, targetHost, targetPort } as const;
      try {
        return await requests.send(sessionId, request, ANSWER_TIMEOUT_MS);
      } catch (error) {
        // A slow server may still open the port later, and nothing would ever close it.
        if (kindOf(error) === "timeout") unlistenForward(sessionId, bindAddr, bindPort).catch(() => {});
        throw error;
      }
    },
    unlistenForward,
  };
}
