import type { SessionRequests } from "./requests.ts";

const ANSWER_TIMEOUT_MS = 10_000;

/** Listeners on the server, whose connections the worker joins to this side. */
export function createRemoteForwards(requests: SessionRequests) {
  return {
    /** Gives the port that the server has bound. */
    listenForward: (
      sessionId: string,
      bindAddr: string,
      bindPort: number,
      targetHost: string,
      targetPort: number,
    ): Promise<number> =>
      requests.send(
        sessionId,
        { type: "listenForward", bindAddr, bindPort, targetHost, targetPort },
        ANSWER_TIMEOUT_MS,
      ),

    unlistenForward: (sessionId: string, bindAddr: string, bindPort: number): Promise<void> =>
      requests.send(sessionId, { type: "unlistenForward", bindAddr, bindPort }, ANSWER_TIMEOUT_MS),
  };
}
