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
    /** Of a property: 0 when it has got a new value. */
    state?: number;
    /** The window that has asked for a selection, and where the answer lies; 0 if there is none. */
    requestor?: number;
    property?: number;
  }

  export interface X11Property {
    type: number;
    data: Buffer;
  }

  export interface X11Client extends EventEmitter<{ event: [X11Event]; error: [Error] }> {
    stream: Socket;
    /** `resource_mask` covers the part of an id that a client chooses itself. The rest of it says which client that is. */
    display: { resource_mask: number };
    /** The numbers of the standard names and of those that `InternAtom` has asked for. */
    atoms: { [name: string]: number } & Record<StandardName, number>;
    AllocID(): number;
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void;
    DestroyWindow(id: number): void;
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
      answer: Answer<X11Property>,
    ): void;
    GetSelectionOwner(selection: number, answer: Answer<number>): void;
    ConvertSelection(requestor: number, selection: number, target: number, property: number, time: number): void;
    GetGeometry(window: number, answer: Answer<{ width: number; height: number }>): void;
    MoveResizeWindow(window: number, x: number, y: number, width: number, height: number): void;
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
