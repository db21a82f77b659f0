import type { z } from "zod";
import type { Returns } from "./catalogue/declare.ts";
import { rcloneChannels, sftpChannels } from "./catalogue/files.ts";
import { rdpChannels, sshChannels, tunnelChannels } from "./catalogue/sessions.ts";
import { keystoreChannels, storeChannels, vaultChannels } from "./catalogue/stores.ts";
import {
  errorChannel,
  feedbackChannels,
  monitorChannels,
  sessionLogChannels,
  systemChannels,
  updaterChannels,
  windowChannels,
} from "./catalogue/system.ts";
import type {
  ConflictPolicy,
  ListStreamResult,
  RemoteFileEntry,
  SeenTarget,
  TransferCallResult,
} from "./records/transfers.ts";

/** Every channel between the core and its windows: what it carries, what comes back, and which member uses it. */
export const CATALOGUE = {
  ...errorChannel,
  ...sshChannels,
  ...rdpChannels,
  ...sftpChannels,
  ...rcloneChannels,
  ...monitorChannels,
  ...tunnelChannels,
  ...storeChannels,
  ...systemChannels,
  ...vaultChannels,
  ...keystoreChannels,
  ...updaterChannels,
  ...feedbackChannels,
  ...sessionLogChannels,
  ...windowChannels,
};

type Catalogue = typeof CATALOGUE;
export type ChannelKey = keyof Catalogue;

export const IPC_CHANNELS = Object.fromEntries(Object.entries(CATALOGUE).map(([key, { name }]) => [key, name])) as {
  readonly [Key in ChannelKey]: Catalogue[Key]["name"];
};

type EntryOfKind<Kind extends string> = Extract<Catalogue[ChannelKey], { kind: Kind }>;
export type RequestChannel = EntryOfKind<"request">["name"];
export type MessageChannel = EntryOfKind<"message">["name"];
export type EventChannel = EntryOfKind<"event">["name"];
export type ChannelName = RequestChannel | MessageChannel | EventChannel;
type EntryNamed<Name> = Extract<Catalogue[ChannelKey], { name: Name }>;

type ArgumentsOf<Entry> = Entry extends { args: infer Schemas extends [] | [z.ZodType, ...z.ZodType[]] }
  ? z.output<z.ZodTuple<Schemas, null>>
  : never;
type ResultOf<Entry> = Entry extends { result: Returns<infer Result> } ? Result : never;
type PayloadOf<Entry> = Entry extends { payload: Returns<infer Payload extends unknown[]> } ? Payload : never;

/** What a handler receives for a channel, and what a page has to pass. */
export type ChannelArguments<Name extends RequestChannel | MessageChannel> = ArgumentsOf<EntryNamed<Name>>;
export type ChannelResult<Name extends RequestChannel> = ResultOf<EntryNamed<Name>>;
export type EventPayload<Name extends EventChannel> = PayloadOf<EntryNamed<Name>>;

export type Unsubscribe = () => void;
type MemberFunction<Entry> = Entry extends { kind: "request" }
  ? (...args: ArgumentsOf<Entry>) => Promise<ResultOf<Entry>>
  : Entry extends { kind: "message" }
    ? (...args: ArgumentsOf<Entry>) => void
    : (callback: (...payload: PayloadOf<Entry>) => void) => Unsubscribe;

/** These members do more than pass their arguments on. */
interface SpecialMembers {
  "sftp.listDirStream": (
    sessionId: string,
    path: string,
    requestId: string,
    onBatch: (entries: RemoteFileEntry[]) => void,
  ) => Promise<ListStreamResult>;
  "sftp.download": (
    sessionId: string,
    remotePath: string,
    localPath: string,
    transferId: string,
    isDirectory?: boolean,
    packed?: boolean,
    conflictPolicy?: ConflictPolicy,
    seenTarget?: SeenTarget,
  ) => Promise<TransferCallResult>;
  "system.localTraceStop": (traceId: string) => void;
  "system.getPathForFile": (file: File) => string;
  "system.getPlatform": () => string;
}

type Members = {
  [Entry in Catalogue[ChannelKey] as Exclude<Entry["member"], keyof SpecialMembers>]: MemberFunction<Entry>;
} & SpecialMembers;
type GroupOf<Member> = Member extends `${infer Group}.${string}` ? Group : never;

/** The bridge object `zyravik` of a window: a page's only way to the core. */
export type Zyravik = {
  [Group in GroupOf<keyof Members>]: {
    [Member in keyof Members as Member extends `${Group}.${infer Name}` ? Name : never]: Members[Member];
  };
} & { debugLog(text: string): void };
