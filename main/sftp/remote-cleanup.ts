import path from "node:path/posix";
import { kindOf } from "../../bridge/error-kinds.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { LONG_COMMAND_TIMEOUT_MS } from "../ssh/commands.ts";
import { sshManager } from "../ssh/manager.ts";
import { waitAtMost } from "../utils/time-limit.ts";
import { quotePath, runRemoteCommand } from "./remote-command.ts";
import { defineRepair, type RemoteOwner, type Repair } from "./repairs.ts";
import { isManagedName } from "./staging.ts";

/** A cancelled job does not keep its row and its slot for a server that is slow to answer. */
const REMOVAL_WAIT_MS = 3000;
/** How long work gets to clean up on the server before its link is closed. */
export const CLEANUP_TIMEOUT_MS = 1500;

/** What a transfer or a save has written under a staging name. */
export const stagingFile = defineRepair("remove-file", async (sessionId, { staging }: { staging: string }) => {
  assertManaged(staging);
  await sshManager.sftpUnlink(sessionId, staging).catch(unlessMissing);
});

/** What a command has staged. */
export const stagedTree = defineRepair("remove-tree", (sessionId, { staging }: { staging: string }) => {
  assertManaged(staging);
  return removeStagedTree(sessionId, staging);
});

/** Carries a repair out, and waits only so long for the server. False when that refuses. */
export const cleanUpOnServer = async (repair: Repair): Promise<boolean> =>
  (await waitAtMost(REMOVAL_WAIT_MS, repair.carryOut())) ?? true;

export const removeRemoteStagingFile = (owner: RemoteOwner, staging: string): Promise<boolean> =>
  cleanUpOnServer(stagingFile(owner, { staging }));

export const unlessMissing = (error: unknown): undefined => {
  if (kindOf(error) !== "not-found") throw error;
};

/** The path may come from a stored record, and everything under it is about to be deleted. */
function assertManaged(staging: string): void {
  if (!isManagedName(path.basename(staging))) throw new Error(`Refuse to remove ${staging}`);
}

/*
 * The tree may hold directories that their owner can't write to. And its command may still be filling it: no signal
 * reaches the commands of a lost link, nor root's. Then the removal is repeated in the background, for two minutes.
 * It prints nothing, so that it outlasts a closed link.
 */
const REMOVE_TREE_SCRIPT = [
  "exec >/dev/null 2>&1",
  'remove() { rm -rf "$1" || { chmod -R u+rwx "$1"; rm -rf "$1"; }; }',
  'remove "$1" && exit',
  'for seconds in 1 2 4 8 8 8 8 8 8 8 8 8 8 8 8 8; do sleep $seconds; remove "$1" && break; done & exit 1',
].join("; ");

export async function removeStagedTree(sessionId: string, stagingPath: string): Promise<void> {
  const command = `sh -c ${shellQuote(REMOVE_TREE_SCRIPT)} sh ${quotePath(stagingPath)}`;
  await runRemoteCommand(sessionId, command, LONG_COMMAND_TIMEOUT_MS);
}
