/** A program of the system's, and how it is called. */
export interface Command {
  program: string;
  args: string[];
  environment?: Record<string, string>;
}

type BySystem<Value> = Record<"win32" | "darwin" | "linux", Value>;
/** Returns the value for the system that this runs on. Other systems than these three are like Linux. */
export const forThisSystem = <Value>(values: BySystem<Value>): Value =>
  values[process.platform as keyof BySystem<Value>] ?? values.linux;
