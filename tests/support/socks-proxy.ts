import { connect, createServer, type Socket } from "node:net";
import type { Scope } from "./ssh-server.ts";

export interface SocksProxy {
  host: string;
  port: number;
  /** Where clients were taken to, as "host:port". */
  targets: string[];
}

/** A SOCKS5 proxy that asks for a name and a password when they are given here, and lets everybody in otherwise. */
export async function startSocksProxy(
  scope: Scope,
  login?: { username: string; password: string },
): Promise<SocksProxy> {
  const targets: string[] = [];
  const sockets = new Set<Socket>();
  const server = createServer((client) => {
    sockets.add(client);
    client.on("error", () => {});
    client.on("close", () => sockets.delete(client));
    serve(client).catch(() => client.destroy());
  });

  async function serve(client: Socket): Promise<void> {
    const read = reader(client);
    const [, methodCount = 0] = await read(2);
    const methods = await read(methodCount);
    const method = login ? 2 : 0;
    if (!methods.includes(method)) return void client.end(Buffer.from([5, 255]));
    client.write(Buffer.from([5, method]));
    if (login) {
      const [, nameLength = 0] = await read(2);
      const username = (await read(nameLength)).toString();
      const password = (await read((await read(1))[0] ?? 0)).toString();
      const isRight = username === login.username && password === login.password;
      client.write(Buffer.from([1, isRight ? 0 : 1]));
      if (!isRight) return void client.end();
    }
    const [, , , kind] = await read(4);
    let host: string;
    if (kind === 1) host = (await read(4)).join(".");
    else if (kind === 3) host = (await read((await read(1))[0] ?? 0)).toString();
    else host = ((await read(16)).toString("hex").match(/..../g) ?? []).join(":");
    const port = (await read(2)).readUInt16BE();
    targets.push(`${host}:${port}`);

    const target = connect({ host, port, noDelay: true });
    sockets.add(target);
    const reply = (status: number) => client.write(Buffer.from([5, status, 0, 1, 0, 0, 0, 0, 0, 0]));
    let isOpen = false;
    target.once("connect", () => {
      isOpen = true;
      reply(0);
      client.pipe(target).pipe(client);
    });
    target.once("error", () => {
      if (!isOpen) reply(5);
      client.end();
    });
    target.on("close", () => sockets.delete(target));
    client.on("close", () => target.destroy());
  }

  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  scope.after(() => {
    server.close();
    for (const socket of sockets) socket.destroy();
  });
  const address = server.address();
  return { host: "127.0.0.1", port: typeof address === "object" && address ? address.port : 0, targets };
}

/** Reads exactly as many bytes as asked for and leaves the rest in the socket. */
function reader(socket: Socket): (length: number) => Promise<Buffer> {
  return async (length) => {
    while (length > 0) {
      const bytes: Buffer | null = socket.read(length);
      if (bytes) return bytes;
      if (socket.destroyed || socket.readableEnded) throw new Error("The client has gone");
      await new Promise((resolve) => {
        socket.once("readable", resolve);
        socket.once("close", resolve);
      });
    }
    return Buffer.alloc(0);
  };
}
