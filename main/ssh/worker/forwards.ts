import { connect } from "node:net";
import type { ClientChannel, TcpConnectionDetails } from "ssh2";
import { forwardBytes } from "./byte-flow.ts";
import { failureOf } from "./error-text.ts";
import type { Link } from "./link.ts";
import { type Handlers, type MessageOf, post } from "./messages.ts";
import { renewWindow } from "./ssh2-internals.ts";

/** Each takes one of the files that this program may have open, and the server decides how many come. */
const MAX_SERVER_CONNECTIONS = 1000;

type ForwardMessage = `forwardOut${"" | "-data" | "-end" | "-close"}`;

/** TCP connections from the server to anywhere it can reach. The core holds the local end of each. */
export function directChannels({ client }: Link): Handlers<ForwardMessage> {
  const open = new Map<number, ClientChannel>();
  /** The server has not answered yet, and the core still wants them. */
  const opening = new Set<number>();

  function openChannel({ id, host, port, initial }: MessageOf<"forwardOut">): void {
    opening.add(id);
    client.forwardOut("127.0.0.1", 0, host, port, (error, channel) => {
      if (!opening.delete(id)) return void channel?.close();
      if (error) return post({ type: "forwardOut-error", id, ...failureOf(error) });
      if (initial?.length) channel.write(initial);
      post({ type: "forwardOut-ready", id });
      forwardBytes(channel, (flow, data) => {
        flow.send({ type: "forwardOut-data", id, data }, data.length, [data.buffer]);
        renewWindow(channel);
      });
      open.set(id, channel);
      channel.once("end", () => open.has(id) && post({ type: "forwardOut-end", id }));
      channel.on("drain", () => post({ type: "forwardOut-resume", id }));
      channel.once("close", () => open.delete(id) && post({ type: "forwardOut-closed", id }));
    });
  }

  return {
    forwardOut: openChannel,
    "forwardOut-data": ({ id, data }) => {
      const channel = open.get(id);
      // The far side may have closed it while this was in flight.
      if (channel && !channel.writableEnded && !channel.write(data)) post({ type: "forwardOut-pause", id });
    },
    "forwardOut-end": ({ id }) => open.get(id)?.end(),
    "forwardOut-close": ({ id }) => {
      opening.delete(id);
      const channel = open.get(id);
      open.delete(id);
      channel?.destroy(); // What was written before still goes out.
    },
  };
}

/** Listeners on the server whose connections are joined to an address that this machine reaches. */
export function serverListeners({ client }: Link): Handlers<"listenForward" | "unlistenForward"> {
  const targets = new Map<string, { host: string; port: number }>();
  let openCount = 0;

  client.on("tcp connection", ({ destIP, destPort }: TcpConnectionDetails, accept, reject) => {
    const target = targets.get(`${destIP}:${destPort}`);
    if (!target || openCount === MAX_SERVER_CONNECTIONS) return void reject();
    const socket = connect({ ...target, noDelay: true, allowHalfOpen: true });
    openCount += 1;
    socket.once("close", () => {
      openCount -= 1;
    });
    socket.once("error", () => reject());
    socket.once("connect", () => {
      socket.removeAllListeners("error");
      const channel = accept();
      // `pipe` carries the end of each direction on its own.
      channel.pipe(socket).pipe(channel);
      channel.on("data", () => renewWindow(channel));
      socket.on("error", () => channel.close());
      channel.on("error", () => socket.destroy());
      channel.once("close", () => socket.destroySoon()); // Nobody reads any more what it would still send.
    });
  });

  return {
    listenForward: ({ id, bindAddr, bindPort, targetHost, targetPort }) => {
      client.forwardIn(bindAddr, bindPort, (error, port) => {
        if (error) return post({ type: "listenForward-error", id, ...failureOf(error) });
        targets.set(`${bindAddr}:${port}`, { host: targetHost, port: targetPort });
        post({ type: "listenForward-ready", id, port });
      });
    },
    unlistenForward: ({ id, bindAddr, bindPort }) => {
      targets.delete(`${bindAddr}:${bindPort}`);
      client.unforwardIn(bindAddr, bindPort, (error) => {
        if (error) post({ type: "unlistenForward-error", id, ...failureOf(error) });
        else post({ type: "unlistenForward-result", id });
      });
    },
  };
}
