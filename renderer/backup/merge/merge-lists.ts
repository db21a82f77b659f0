import { MAX_STORED_COMMANDS } from "../../../bridge/limits.ts";
import type { CommandHistoryEntry } from "../../../bridge/records/command-history.ts";
import type { SshKeyRecord } from "../../../bridge/records/keys.ts";
import type { QuickCommand, QuickCommandGroup } from "../../../bridge/records/quick-commands.ts";
import type { ColorScheme } from "../../../bridge/records/settings.ts";
import { commandHistoryKey } from "../../state/command-history.ts";
import { generateId } from "../../state/generate-id.ts";
import { isUneditedBuiltin } from "../backup-file.ts";
import { type IdMap, type ListMerge, mergeByKey, type SectionMerge } from "./merge-by-key.ts";

export function mergeQuickCommandGroups(
  local: QuickCommandGroup[],
  imported: QuickCommandGroup[],
): ListMerge<QuickCommandGroup> {
  return mergeByName(local, imported);
}

export function mergeQuickCommands(
  local: QuickCommand[],
  imported: QuickCommand[],
  groupIds: IdMap,
): ListMerge<QuickCommand> {
  const { merge, offer } = mergeByKey(local, ({ command }) => command);
  for (const command of imported) {
    offer(command, () => ({
      ...command,
      id: generateId(),
      groupId: groupIds.get(command.groupId ?? ""),
      createdAt: Date.now(),
    }));
  }
  return merge;
}

/** An edited built-in scheme takes the place of the local one, unless that was edited too. */
export function mergeColorSchemes(local: ColorScheme[], imported: ColorScheme[]): ListMerge<ColorScheme> {
  const edits = local.map((scheme) =>
    isUneditedBuiltin(scheme)
      ? imported.find((other) => other.id === scheme.id && !isUneditedBuiltin(other))
      : undefined,
  );
  const merge = mergeByName(
    local.map((scheme, place) => edits[place] ?? scheme),
    imported.filter((scheme) => !edits.includes(scheme)),
  );
  merge.stats.added += edits.filter(Boolean).length;
  return merge;
}

function mergeByName<Item extends { id: string; name: string }>(local: Item[], imported: Item[]): ListMerge<Item> {
  const { merge, offer } = mergeByKey(local, ({ name }) => name);
  for (const item of imported) offer(item, () => ({ ...item, id: generateId() }));
  return merge;
}

export function mergeCommandHistory(
  local: CommandHistoryEntry[],
  imported: CommandHistoryEntry[],
): SectionMerge<CommandHistoryEntry[]> {
  const localKeys = new Set(local.map(commandHistoryKey));
  const isNew = (entry: CommandHistoryEntry) => !localKeys.has(commandHistoryKey(entry));
  const news = imported.filter(isNew);
  const result = [...local, ...news].sort((one, other) => one.time - other.time).slice(-MAX_STORED_COMMANDS);
  return { result, stats: { added: result.filter(isNew).length, skipped: imported.length - news.length } };
}

/** Keys keep their ids. One without key material is of no use and is skipped; a local one without it is repaired. */
export function mergeSshKeys(local: SshKeyRecord[], imported: SshKeyRecord[]): SectionMerge<SshKeyRecord[]> {
  const keys = new Map(local.map((key) => [key.id, key]));
  const fingerprints = new Set(local.map(({ fingerprint }) => fingerprint));
  let updated = 0;
  for (const key of imported.filter(({ privateKey }) => privateKey)) {
    const match = keys.get(key.id);
    if (match && !match.privateKey) {
      keys.set(key.id, { ...match, privateKey: key.privateKey, passphrase: key.passphrase ?? match.passphrase });
      updated++;
    } else if (!match && !(key.fingerprint && fingerprints.has(key.fingerprint))) {
      keys.set(key.id, key);
      fingerprints.add(key.fingerprint);
    }
  }
  const added = keys.size - local.length;
  return { result: [...keys.values()], stats: { added, skipped: imported.length - added, updated } };
}

/** The merged keys that are new or repaired. */
export function selectKeysToWrite(merged: SshKeyRecord[], local: SshKeyRecord[]): SshKeyRecord[] {
  const completeIds = new Set(local.filter(({ privateKey }) => privateKey).map(({ id }) => id));
  return merged.filter(({ id, privateKey }) => privateKey && !completeIds.has(id));
}
