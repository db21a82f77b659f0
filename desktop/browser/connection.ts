import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Parameters<Method extends keyof Commands> = Commands[Method]["paramsType"][0];
type Result<Method extends keyof Commands> = Commands[Method]["returnType"];
type Listener = (parameters: never) => void;
type Send = (method: string, parameters: unknown, encoded?: EncodedParameter) => Promise<unknown>;

/**
 * One more parameter, whose text is available as bytes and contains nothing that JSON escapes, such as base64. Turning
 * a large one into JSON takes longer than sending it.
 */
interface EncodedParameter {
  name: string;
  text: Uint8Array;
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** The DevTools protocol over the two pipes of a browser: JSON messages, each ended by a zero byte. */
export class BrowserConnection {
  readonly #output: Writable;
  readonly #waiting = new Map<number, { method: string; settle: (message: Message) => void }>();
  readonly #sessions = new Map<string, Session>();
  #lastId = 0;
  #isClosed = false;
  /** For commands and events of the browser as a whole. */
  readonly browser: Session;

  constructor(input: Readable, output: Writable) {
    this.#output = output;
    this.browser = this.session("");
    let pieces: Buffer[] = [];
    input.on("data", (data: Buffer) => {
      let start = 0;
      for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
        const last = data.subarray(start, end);
        start = end + 1;
        this.#receive(JSON.parse((pieces.length > 0 ? Buffer.concat([...pieces, last]) : last).toString()));
        pieces = [];
      }
      if (start < data.length) pieces.push(data.subarray(start));
    });
    // Both pipes are closed when the browser ends. All commands that still wait for an answer then fail.
    input.on("close", () => this.#close());
    input.on("error", () => this.#close());
    output.on("error", () => this.#close());
  }

  /** The browser has ended. */
  get isClosed(): boolean {
    return this.#isClosed;
  }

  session(id: string): Session {
    let session = this.#sessions.get(id);
    if (!session) {
      session = new Session((method, parameters, encoded) => this.#send(id, method, parameters, encoded));
      this.#sessions.set(id, session);
    }
    return session;
  }

  forget(id: string): void {
    this.#sessions.delete(id);
  }

  #send(sessionId: string, method: string, params: unknown, encoded?: EncodedParameter): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const fail = (reason: string) => reject(new Error(`${method}: ${reason}`));
      if (this.#isClosed) return fail("the browser has ended");
      const id = ++this.#lastId;
      const settle = ({ result, error }: Message) => (error ? fail(error.message) : resolve(result));
      this.#waiting.set(id, { method, settle });
      const message = JSON.stringify({ id, method, sessionId: sessionId || undefined, params });
      this.#output.write(encoded ? withParameter(message, encoded) : `${message}\0`);
    });
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const waiting = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      waiting?.settle(message);
    } else if (message.method) {
      this.#sessions.get(message.sessionId ?? "")?.emit(message.method, message.params);
    }
  }

  #close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    for (const { settle } of this.#waiting.values()) settle({ error: { message: "the browser has ended" } });
    this.#waiting.clear();
  }
}

/** The message ends with its other parameters, of which there must be some. */
function withParameter(message: string, { name, text }: EncodedParameter): Uint8Array {
  return Buffer.concat([Buffer.from(`${message.slice(0, -2)},"${name}":"`), text, Buffer.from('"}}\0')]);
}

/** A DevTools session, which concerns either the browser as a whole or one page. */
export class Session {
  readonly #listeners = new Map<string, Listener>();
  readonly #send: Send;

  constructor(send: Send) {
    this.#send = send;
  }

  send<Method extends keyof Commands>(method: Method, parameters?: Parameters<Method>): Promise<Result<Method>> {
    return this.#send(method, parameters) as Promise<Result<Method>>;
  }

  /** Like `send`, for commands that fail only if the page or the browser is gone. */
  notify<Method extends keyof Commands>(
    method: Method,
    parameters?: Parameters<Method>,
    encoded?: EncodedParameter,
  ): void {
    this.#send(method, parameters, encoded).catch(() => {});
  }

  /** Each event has one listener. Another call replaces it. */
  on<Name extends keyof Events>(name: Name, listener: (parameters: Events[Name][0]) => void): void {
    this.#listeners.set(name, listener as Listener);
  }

  emit(name: string, parameters: unknown): void {
    this.#listeners.get(name)?.(parameters as never);
  }
}
