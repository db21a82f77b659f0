/** The part of the package that `x11-display.ts` uses. It comes without types. */
declare module "x11" {
  import type { EventEmitter } from "node:events";
  import type { Socket } from "node:net";

  type Answer<Value> = (error: Error | null, value: Value) => unknown;

  type StandardName = "WM_CLASS" | "WM_HINTS" | "WM_NAME" | "WM_TRANSIENT_FOR" | "STRING" | "WINDOW";

  export interface X11Event {
    name: string;
    wid: number;
    atom?: number;
    overrideRedirect?: boolean;
  }

  export interface X11Client extends EventEmitter<{ event: [X11Event]; error: [Error] }> {
    stream: Socket;
    /** The numbers of the standard names and of those that `InternAtom` has asked for. */
    atoms: { [name: string]: number } & Record<StandardName, number>;
    AllocID(): number;
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void;
    ChangeWindowAttributes(window: number, values: { eventMask: number }): void;
    ChangeProperty(
      mode: number,
      window: number,
      name: number,
      type: number,
      bitsPerUnit: number,
      data: string | Buffer,
    ): void;
    GetProperty(
      isDeleted: number,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ data: Buffer }>,
    ): void;
    QueryTree(window: number, answer: Answer<{ children: number[] }>): void;
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    sync(): Promise<void>;
    terminate(): void;
  }

  const x11: {
    createClient(
      options: { display: string; shm?: boolean; disableBigRequests?: boolean },
      ready: Answer<{ screen: { root: number }[] }>,
    ): X11Client;
    eventMask: Record<"SubstructureNotify" | "PropertyChange", number>;
  };
  export default x11;
}
