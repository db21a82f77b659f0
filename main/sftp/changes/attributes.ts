import path from "node:path/posix";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { isSessionUnavailableError } from "../../ssh/lost-session.ts";
import { quotePath, runRemoteCommand } from "../remote-command.ts";

/*
 * SFTP knows the mode and owner of a file, but neither its access control list nor its extended attributes. With such a
 * list, the group's bits of the mode are what the list grants at most. On a new file without the list they would let the
 * group in, and nobody else whom the list names. So commands on the server look after both.
 *
 * `find_attributes` prints something if a folder or anything in it may have either, with "-maxdepth 1" only what lies
 * directly in it. `ls` marks a file that has a list with a "+" after its mode. `copy_attributes` gives both to another
 * file, with the mode, but not the owner and times. A busy server may run it when that file has gone, and must not make
 * it anew.
 */
export const ATTRIBUTE_FUNCTIONS = `
find_attributes() {
  all=R
  [ -z "$2" ] || all=
  { ls -dln "$1"; ls -lnA$all "$1"; } 2>/dev/null | cut -c 11 | grep -q + && echo list && return
  ! command -v getfattr >/dev/null || find "$1" $2 -print0 | xargs -0 getfattr 2>/dev/null | head -n 1
}
copy_attributes() {
  cp --attributes-only --preserve=all --no-preserve=ownership,timestamps "$1" /dev/fd/3 2>/dev/null 3<"$2" ||
    getfacl -p "$1" 2>/dev/null | setfacl --set-file=- "$2" 2>/dev/null
}
`;

const FIND_SCRIPT = `${ATTRIBUTE_FUNCTIONS}find_attributes "$@"`;

/** A server that starts no command, or lets one hang, must not hold up the user's work for longer. */
const TIMEOUT_MS = 2000;
/** The next command may be answered again: the account may only have had too many processes. */
const SILENCE_MS = 10_000;

/** The sessions in which a command has just failed. */
const silent = new Set<string>();

/** Returns undefined if the server has not run the command. */
async function tryCommand(sessionId: string, command: string): Promise<string | undefined> {
  if (silent.has(sessionId)) return undefined;
  try {
    return await runRemoteCommand(sessionId, command, TIMEOUT_MS);
  } catch (error) {
    if (isSessionUnavailableError(error)) throw error;
    silent.add(sessionId);
    setTimeout(() => silent.delete(sessionId), SILENCE_MS).unref();
    return undefined;
  }
}

/**
 * Whether a folder, or anything in it, may have such attributes. Ask this before many of its files are replaced: looking
 * at each of them takes longer than sending a small file.
 */
export async function mayHaveAttributes(sessionId: string, folder: string, depth = ""): Promise<boolean> {
  const command = `sh -c ${shellQuote(FIND_SCRIPT)} sh ${quotePath(folder)} ${shellQuote(depth)}`;
  return (await tryCommand(sessionId, command).catch(() => undefined)) !== "";
}

const ANSWER_LIFETIME_MS = 5000;
const recentAnswers = new Map<string, Promise<boolean>>();

/** The same for the folder of a file. Many files that are uploaded one by one share an answer. */
export function mayHaveAttributesBeside(sessionId: string, file: string): Promise<boolean> {
  const folder = path.dirname(file);
  const key = `${sessionId} ${folder}`;
  const known = recentAnswers.get(key);
  if (known !== undefined) return known;
  const answer = mayHaveAttributes(sessionId, folder, "-maxdepth 1");
  recentAnswers.set(key, answer);
  setTimeout(() => recentAnswers.delete(key), ANSWER_LIFETIME_MS).unref();
  return answer;
}

/** Copies from the first to the second file of each pair. Prints the index of each whose list no tool can copy. */
const COPY_SCRIPT = `${ATTRIBUTE_FUNCTIONS}
has_list() { ls -dln "$1" 2>/dev/null | cut -c 11 | grep -q +; }
index=0
while [ $# != 0 ]; do
  if [ -f "$1" ] && [ ! -L "$1" ] && [ -f "$2" ]; then
    copy_attributes "$1" "$2"
    ! has_list "$1" || has_list "$2" || echo $index
  fi
  shift 2
  index=$((index + 1))
done
`;

/** Keeps the command within the 128 KiB that servers accept, however long the paths are. */
const MAX_PAIRS_LENGTH = 20_000;

/** Returns the indexes that the script prints. */
async function copyForPairs(sessionId: string, pairs: string[]): Promise<Set<number> | undefined> {
  const output = await tryCommand(sessionId, `sh -c ${shellQuote(COPY_SCRIPT)} sh ${pairs.join(" ")}`);
  return output === undefined ? undefined : new Set(output.split("\n").filter(Boolean).map(Number));
}

interface Request {
  /** The quoted paths of both files. */
  pair: string;
  isCopied: PromiseWithResolvers<boolean | undefined>;
}

/** By session. Those that come while a command is running share the next one. */
const waiting = new Map<string, Request[]>();

async function copyForAll(sessionId: string, requests: Request[]): Promise<void> {
  while (requests.length > 0) {
    const group: Request[] = [];
    for (let length = 0; requests[0] && (length === 0 || length + requests[0].pair.length < MAX_PAIRS_LENGTH); ) {
      length += requests[0].pair.length;
      group.push(...requests.splice(0, 1));
    }
    const pairs = group.map(({ pair }) => pair);
    await copyForPairs(sessionId, pairs).then(
      (failed) => group.forEach(({ isCopied }, index) => void isCopied.resolve(failed && !failed.has(index))),
      (error) => group.forEach(({ isCopied }) => void isCopied.reject(error)),
    );
  }
  waiting.delete(sessionId);
}

/**
 * Returns false if the replaced file has an access control list that the staging file cannot get, and undefined if the
 * server has not run the command.
 */
export function copyAttributes(sessionId: string, replaced: string, staging: string): Promise<boolean | undefined> {
  const pair = [replaced, staging].map(quotePath).join(" ");
  const request: Request = { pair, isCopied: Promise.withResolvers() };
  const requests = waiting.get(sessionId);
  if (requests) requests.push(request);
  else {
    const first = [request];
    waiting.set(sessionId, first);
    void copyForAll(sessionId, first);
  }
  return request.isCopied.promise;
}
