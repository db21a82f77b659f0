import { connect } from "node:net";
import { Writable } from "node:stream";
import type { ClientChannel, TcpConnectionDetails } from "ssh2";
import { errorOfKind } from "../../../bridge/error-kinds.ts";
import { forwardBytes } from "./byte-flow.ts";
import type { Address } from "./dialler.ts";
import { failureOf } from "./error-text.ts";
import type { Line } from "./line-window.ts";
import type { Link } from "./link.ts";
import { type Handlers, type MessageOf, post } from "./messages.ts";
import type { LibraryError } from "./ssh2-internals.ts";

/** Each connection uses a file descriptor of this process, and the server decides how many there are. */
const MAX_SERVER_CONNECTIONS = 1000;

type ForwardMessage = `forwardOut${"" | "-data" | "-end" | "-close"}`;

/** Opens TCP connections from the server to any address that it can reach. The core has the local end of each. */
export function directChannels({ client }: Link, line: Line): Handlers<ForwardMessage> {
  const open = new Map<number, { channel: ClientChannel; input: Writable }>();
  /** Requested channels that the server has not answered yet, without those that the core has closed meanwhile. */
  const opening = new Set<number>();

  function openChannel({ id, host, port, initial }: MessageOf<"forwardOut">): void {
    opening.add(id);
    client.forwardOut("127.0.0.1", 0, host, port, (error, channel) => {
      if (!opening.delete(id)) return void channel?.close();
      if (error) return post({ type: "forwardOut-error", id, ...failureOf(openFailure(error)) });
      const input = inputOf(channel, line);
      if (initial?.length) input.write(initial);
      post({ type: "forwardOut-ready", id });
      forwardBytes(channel, (flow, data) => {
        flow.send({ type: "forwardOut-data", id, data }, data.length, [data.buffer]);
      });
      open.set(id, { channel, input });
      channel.once("end", () => open.has(id) && post({ type: "forwardOut-end", id }));
      input.on("drain", () => post({ type: "forwardOut-resume", id }));
      channel.once("close", () => open.delete(id) && post({ type: "forwardOut-closed", id }));
    });
  }

  return {
    forwardOut: openChannel,
    "forwardOut-data": ({ id, data }) => {
      const input = open.get(id)?.input;
      // The other end may have closed the channel while this was in flight.
      if (input && !input.writableEnded && !input.write(data)) post({ type: "forwardOut-pause", id });
    },
    "forwardOut-end": ({ id }) => open.get(id)?.input.end(),
    "forwardOut-close": ({ id }) => {
      opening.delete(id);
      const closing = open.get(id);
      open.delete(id);
      closing?.input.end(() => closing.channel.destroy()); // Everything that was written before is still sent.
    },
  };
}

/** Says why the server has not opened a channel, in its own words. */
export function openFailure({ message, reason }: LibraryError): Error {
  const text = message.replace("(SSH) Channel open failure: ", "");
  return errorOfKind(reason === undefined ? undefined : "unreachable", text);
}

interface Target extends Address {
  /** Why the latest connection has failed. */
  failure?: string | undefined;
}

/** Opens listeners on the server. Their connections are joined to an address that this machine can reach. */
export function serverListeners({ client }: Link, line: Line): Handlers<"listenForward" | "unlistenForward"> {
  const targets = new Map<string, Target>();
  let openCount = 0;

  client.on("tcp connection", ({ destIP, destPort }: TcpConnectionDetails, accept, reject) => {
    const target = targets.get(`${destIP}:${destPort}`);
    if (!target || openCount === MAX_SERVER_CONNECTIONS) return void reject();
    const { host, port } = target;
    const socket = connect({ host, port, noDelay: true, allowHalfOpen: true });
    openCount += 1;
    socket.once("close", () => {
      openCount -= 1;
    });
    socket.once("error", (error) => {
      reject();
      const { error: text, ...failure } = failureOf(error);
      if (target.failure !== text)
        post({ type: "listener-state", port: destPort, failure: { error: text, ...failure } });
      target.failure = text;
    });
    socket.once("connect", () => {
      if (target.failure !== undefined) post({ type: "listener-state", port: destPort });
      target.failure = undefined;
      socket.removeAllListeners("error");
      const channel = accept();
      // `pipe` carries the end of each direction on its own.
      channel.pipe(socket).pipe(inputOf(channel, line));
      socket.on("error", () => channel.close());
      channel.on("error", () => socket.destroy());
      channel.once("close", () => socket.destroySoon()); // Nobody would receive further data of the socket.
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

/**
 * Creates a stream that writes to the channel only as fast as the line has room, so that typed keys do not wait behind
 * its data.
 */
function inputOf(channel: ClientChannel, line: Line): Writable {
  const closed = new Promise((resolve) => channel.once("close", resolve));
  const send = async (bytes: Buffer) => {
    for (let rest = bytes; rest.length > 0; ) {
      const { pieceLength } = line.streamsUp;
      const piece = rest.subarray(0, pieceLength);
      rest = rest.subarray(pieceLength);
      const noteArrival = await line.streamsUp.enter(piece.length);
      // The other end has closed the channel and does not take the rest.
      if (!channel.writable) return noteArrival();
      // A channel that is closed before it has sent the data never calls back.
      await Promise.race([closed, new Promise((resolve) => channel.write(piece, resolve))]);
      line.noteSent(piece.length, noteArrival);
    }
  };
  return new Writable({
    write: (bytes, _encoding, done) => void send(bytes).then(() => done(), done),
    final(done) {
      channel.end();
      done();
    },
  });
}
