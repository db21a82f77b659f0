import path from "node:path/posix";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { isSessionUnavailableError } from "../../ssh/lost-session.ts";
import { sshManager } from "../../ssh/manager.ts";
import { sessionScope } from "../../ssh/scopes.ts";
import { outputOf, quotePath, runRemoteCommand } from "../remote-command.ts";

/*
 * SFTP knows the mode and owner of a file, but neither its access control list nor its extended attributes. With such a
 * list, the group's bits of the mode are what the list grants at most. On a new file without the list they would let the
 * group in, and nobody else whom the list names. So commands on the server look after both.
 *
 * `find_attributes` prints something if a folder or anything in it may have either, with "-maxdepth 1" only what lies
 * directly in it. `ls` marks a file that has a list with a "+" after its mode. `copy_attributes` gives both to another
 * file, with the mode, but not the owner and times.
 */
export const ATTRIBUTE_FUNCTIONS = `
find_attributes() {
  all=R
  [ -z "$2" ] || all=
  { ls -dln "$1"; ls -lnA$all "$1"; } 2>/dev/null | cut -c 11 | grep -q + && echo list && return
  ! command -v getfattr >/dev/null || find "$1" $2 -print0 | xargs -0 getfattr 2>/dev/null | head -n 1
}
copy_attributes() {
  cp --attributes-only --preserve=all --no-preserve=ownership,timestamps "$1" "$2" 2>/dev/null ||
    getfacl -p "$1" 2>/dev/null | setfacl --set-file=- "$2" 2>/dev/null
}
`;

const FIND_SCRIPT = `${ATTRIBUTE_FUNCTIONS}find_attributes "$@"`;

/** To look at a huge folder for longer would take more time than it saves. */
const FIND_TIMEOUT_MS = 10_000;

/** Whether a session's server runs commands. Unknown until the first one has ended. */
const runsCommands = new Map<string, boolean>();

function noteCommands(sessionId: string, areRun: boolean): void {
  if (!runsCommands.has(sessionId)) sessionScope(sessionId).defer(() => runsCommands.delete(sessionId));
  runsCommands.set(sessionId, areRun);
}

/**
 * Whether a folder, or anything in it, may have such attributes. Ask this before many of its files are replaced: looking
 * at each of them takes longer than sending a small file.
 */
export async function mayHaveAttributes(sessionId: string, folder: string, depth = ""): Promise<boolean> {
  if (runsCommands.get(sessionId) === false) return false;
  const command = `sh -c ${shellQuote(FIND_SCRIPT)} sh ${quotePath(folder)} ${shellQuote(depth)}`;
  try {
    const found = await runRemoteCommand(sessionId, command, FIND_TIMEOUT_MS);
    noteCommands(sessionId, true);
    return found !== "";
  } catch {
    return true;
  }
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

/** Returns the indexes that the script prints, or none if the server runs no commands. */
async function copyForPairs(sessionId: string, pairs: string[]): Promise<Set<number>> {
  if (runsCommands.get(sessionId) === false) return new Set();
  try {
    const command = `sh -c ${shellQuote(COPY_SCRIPT)} sh ${pairs.join(" ")}`;
    const output = outputOf(await sshManager.execWithStatus(sessionId, command));
    noteCommands(sessionId, true);
    return new Set(output.split("\n").filter(Boolean).map(Number));
  } catch (error) {
    if (isSessionUnavailableError(error) || runsCommands.get(sessionId)) throw error;
    noteCommands(sessionId, false);
    return new Set();
  }
}

interface Request {
  /** The quoted paths of both files. */
  pair: string;
  isCopied: PromiseWithResolvers<boolean>;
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
      (failed) => group.forEach(({ isCopied }, index) => void isCopied.resolve(!failed.has(index))),
      (error) => group.forEach(({ isCopied }) => void isCopied.reject(error)),
    );
  }
  waiting.delete(sessionId);
}

/** Returns false if the replaced file has an access control list that the staging file cannot get. */
export function copyAttributes(sessionId: string, replaced: string, staging: string): Promise<boolean> {
  const request = { pair: [replaced, staging].map(quotePath).join(" "), isCopied: Promise.withResolvers<boolean>() };
  const requests = waiting.get(sessionId);
  if (requests) requests.push(request);
  else {
    const first = [request];
    waiting.set(sessionId, first);
    void copyForAll(sessionId, first);
  }
  return request.isCopied.promise;
}
