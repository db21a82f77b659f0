import type { Socket } from "node:net";

const VERSION = 5;
const NO_AUTHENTICATION = 0;
const CONNECT = 1;
const MAX_PENDING_BYTES = 64 * 1024;
/** How long a client that was refused may take to close its side. */
const CLOSE_TIMEOUT_MS = 5000;

const Reply = { SUCCEEDED: 0, FAILED: 1, REFUSED: 5, UNKNOWN_COMMAND: 7, UNKNOWN_ADDRESS: 8 } as const;
type Reply = (typeof Reply)[keyof typeof Reply];

/** Connects to a destination. `onOpen` is called before more data is exchanged with the client. */
export type OpenDestination = (host: string, port: number, initial: Buffer, onOpen: () => void) => Promise<void>;

/** Serves one client of a SOCKS5 proxy that only supports CONNECT, without a login. */
export function handleSocks5Connection(socket: Socket, openDestination: OpenDestination): void {
  let pending: Buffer = Buffer.alloc(0);
  let isGreeted = false;

  /** Called when the client closes its side without having made a request. */
  const leave = () => socket.end();
  const refuse = (answer: Uint8Array) => {
    socket.off("data", read);
    // Reads on until the client closes the connection. If it were closed here with unread data, the client might not
    // get the answer.
    socket.resume().end(answer);
    setTimeout(() => socket.destroy(), CLOSE_TIMEOUT_MS).unref();
  };

  const read = (bytes: Buffer) => {
    pending = Buffer.concat([pending, bytes]);
    if (pending.length > MAX_PENDING_BYTES) return refuse(reply(Reply.FAILED));

    if (!isGreeted) {
      const methodsEnd = 2 + (pending[1] ?? Number.POSITIVE_INFINITY);
      if (pending.length < methodsEnd) return;
      if (pending[0] !== VERSION || !pending.subarray(2, methodsEnd).includes(NO_AUTHENTICATION)) {
        return refuse(Uint8Array.of(VERSION, 255));
      }
      pending = pending.subarray(methodsEnd);
      isGreeted = true;
      socket.write(Uint8Array.of(VERSION, NO_AUTHENTICATION));
    }

    const request = readRequest(pending);
    if (request === "incomplete") return;
    if (typeof request === "number") return refuse(reply(request));
    socket.off("data", read).off("end", leave).pause();
    openDestination(request.host, request.port, pending.subarray(request.length), () => {
      socket.write(reply(Reply.SUCCEEDED));
    }).catch(() => refuse(reply(Reply.REFUSED)));
  };
  socket.on("data", read).on("end", leave);
}

interface Request {
  host: string;
  port: number;
  /** The length of the request. What follows it is meant for the destination. */
  length: number;
}

function readRequest(bytes: Buffer): Request | Reply | "incomplete" {
  if (bytes.length < 4) return "incomplete";
  const [version, command, , addressType] = bytes;
  if (version !== VERSION) return Reply.FAILED;
  if (command !== CONNECT) return Reply.UNKNOWN_COMMAND;

  const address = { 1: 4, 3: bytes[4], 4: 16 }[addressType as 1 | 3 | 4];
  if (addressType === 3 && address === undefined) return "incomplete";
  if (!address) return Reply.UNKNOWN_ADDRESS; // An empty name is not valid either.
  const start = addressType === 3 ? 5 : 4;
  const end = start + address;
  if (bytes.length < end + 2) return "incomplete";
  return { host: hostOf(bytes.subarray(start, end), addressType), port: bytes.readUInt16BE(end), length: end + 2 };
}

function hostOf(address: Buffer, addressType: number | undefined): string {
  if (addressType === 1) return address.join(".");
  if (addressType === 3) return address.toString("ascii");
  const groups = Array.from({ length: 8 }, (_, index) => address.readUInt16BE(index * 2).toString(16));
  return groups.join(":");
}

/** Contains no real address, because clients do not need to know the one that the server has bound. */
const reply = (status: Reply): Uint8Array => Uint8Array.of(VERSION, status, 0, 1, 0, 0, 0, 0, 0, 0);
