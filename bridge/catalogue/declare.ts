import { z } from "zod";
import { identifier } from "../records/rules.ts";

/** An id of a session that the asking page must own; the channel frame checks that before any other argument. */
export const ownedSession = identifier.clone();
/** An id of a transfer that the asking page must own, or of one of its files. */
export const ownedTransfer = identifier.clone();

/** How often one page may ask for something costly within a minute. */
export interface RateLimit {
  action: string;
  perMinute: number;
}

export interface ChannelOptions {
  rate?: RateLimit;
  /** A failure of this one-way message would leave its window stuck, so it comes back as "ipc:error". */
  reportsFailure?: true;
}

/** Carries a type and no value. */
export interface Returns<Value> {
  carried?: () => Value;
}
export const returns = <Value = void>(): Returns<Value> => ({});

type Schemas = [] | z.ZodType[];

export function request<const Name extends string, const Member extends string, Arguments extends Schemas, Result>(
  name: Name,
  member: Member,
  args: Arguments,
  result: Returns<Result>,
  options: ChannelOptions = {},
) {
  return { kind: "request", name, member, args, result, options } as const;
}

export function message<const Name extends string, const Member extends string, Arguments extends Schemas>(
  name: Name,
  member: Member,
  args: Arguments,
  options: ChannelOptions = {},
) {
  return { kind: "message", name, member, args, options } as const;
}

/** An event that the core pushes; `payload` lists the types of its arguments. */
export function event<const Name extends string, const Member extends string, Payload extends unknown[]>(
  name: Name,
  member: Member,
  payload: Returns<Payload>,
) {
  return { kind: "event", name, member, payload } as const;
}

/** The size of a value as it crosses a channel: the bytes of its JSON text. An absent value passes. */
export function assertIpcPayloadSize(value: unknown, maxBytes: number, label: string): void {
  if (value === undefined || value === null) return;
  let json: string | undefined;
  try {
    json = JSON.stringify(value);
  } catch (cause) {
    throw new Error(`${label} is not serializable`, { cause });
  }
  if (json === undefined) throw new Error(`${label} is not serializable`);
  // Every UTF-16 unit is at most three bytes, so most values need no exact count.
  if (json.length * 3 > maxBytes && new TextEncoder().encode(json).length > maxBytes) {
    throw new Error(`${label} is too large`);
  }
}

/** A rule that looks at a value only once its size is known to be bearable. */
export function capped<Schema extends z.ZodType>(maxBytes: number, label: string, schema: Schema) {
  const withinSize = z.unknown().superRefine((value, context) => {
    try {
      assertIpcPayloadSize(value, maxBytes, label);
    } catch (error) {
      context.addIssue({ code: "custom", message: (error as Error).message });
    }
  });
  return withinSize.pipe(schema as z.ZodType<z.output<Schema>, unknown>);
}

export const KIB = 1024;
export const MIB = 1024 * KIB;
