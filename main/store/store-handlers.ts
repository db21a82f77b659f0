/*
 * Connects the pages' requests to the stores, which are shared by all windows. Most handlers only
 * pass the arguments on and return the store's promise, so a failure there reaches the page that
 * asked. Saves can carry `before`, the state the page started from, which lets the store merge its
 * changes with those of other windows. News of a change goes back in two ways: for stored files
 * just the name, for the command history the whole list.
 */
import { assertIpcPayloadSize, MIB } from "../../bridge/catalogue/declare.ts";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerHandle } from "../ipc/frame.ts";
import { sendToEveryPage } from "../ipc/pages.ts";
import { onStoredChange } from "../utils/data-directory.ts";
import { allFilesWritten } from "../utils/json-file.ts";
import { stopAtQuit } from "../utils/stop-at-quit.ts";
import { registerPageStorageHandler } from "./page-storage.ts";
import { colorSchemeStore, commandHistoryStore, connectionStore, quickCmdStore, settingsStore } from "./stores.ts";

export function registerStoreIpcHandlers(): void {
  // The function is handed over, not called: at quit it has to wait for the writes pending then,
  // not for those of the start-up.
  stopAtQuit("files", allFilesWritten);
  registerConnectionHandlers();
  registerSettingsHandlers();
  registerQuickCommandHandlers();
  registerCommandHistoryHandlers();
  registerPageStorageHandler();
  // Only the name of what changed is sent, for instance "settings"; a page that wants the new
  // content asks for it.
  onStoredChange((name) => sendToEveryPage(IPC_CHANNELS.STORE_CHANGED, name));
  // The channel's schema has checked all else.
  registerHandle(IPC_CHANNELS.STORE_CHECK_IMPORT, (_event, lists) =>
    assertQuickCommandsSize(lists.quickCommands, lists.quickCommandGroups),
  );
}

function registerConnectionHandlers() {
  const store = connectionStore;
  registerHandle(IPC_CHANNELS.STORE_GET_CONNECTIONS, () => store.getAll());
  registerHandle(IPC_CHANNELS.STORE_SAVE_CONNECTIONS, (_event, connections, before) =>
    store.saveAll(connections, before),
  );
  registerHandle(IPC_CHANNELS.STORE_SAVE_CONNECTION, (_event, connection, before) => store.save(connection, before));
  registerHandle(IPC_CHANNELS.STORE_DELETE_CONNECTION, (_event, id) => store.delete(id));
  registerHandle(IPC_CHANNELS.STORE_GET_FOLDERS, () => store.getFolders());
  registerHandle(IPC_CHANNELS.STORE_SAVE_FOLDERS, (_event, folders, before) => store.saveFolders(folders, before));
  registerHandle(IPC_CHANNELS.STORE_TRASH_FOLDER, (_event, id) => store.trashFolder(id));
  registerHandle(IPC_CHANNELS.STORE_GET_CONNECTION_TRASH, () => store.getTrash());
  registerHandle(IPC_CHANNELS.STORE_RESTORE_CONNECTION_TRASH, (_event, id) => store.restoreTrash(id));
  registerHandle(IPC_CHANNELS.STORE_DELETE_CONNECTION_TRASH, (_event, id) => store.deleteTrash(id));
  registerHandle(IPC_CHANNELS.STORE_EMPTY_CONNECTION_TRASH, () => store.emptyTrash());
}

function registerSettingsHandlers() {
  registerHandle(IPC_CHANNELS.STORE_GET_SETTINGS, () => settingsStore.get());
  registerHandle(IPC_CHANNELS.STORE_SAVE_SETTINGS, (_event, settings, before) => settingsStore.save(settings, before));
  registerHandle(IPC_CHANNELS.STORE_GET_COLOR_SCHEMES, () => colorSchemeStore.getAll());
  registerHandle(IPC_CHANNELS.STORE_SAVE_COLOR_SCHEMES, (_event, schemes, before) =>
    colorSchemeStore.saveAll(schemes, before),
  );
  // The list is read after the reset has finished, so the page gets the schemes now in force
  // without a second request.
  registerHandle(IPC_CHANNELS.STORE_RESET_COLOR_SCHEMES, async () => {
    await colorSchemeStore.reset();
    return colorSchemeStore.getAll();
  });
}

function registerQuickCommandHandlers() {
  registerHandle(IPC_CHANNELS.STORE_GET_QUICK_CMDS, () => quickCmdStore.getAll());
  registerHandle(IPC_CHANNELS.STORE_GET_QUICK_CMD_GROUPS, () => quickCmdStore.getGroups());
  registerHandle(IPC_CHANNELS.STORE_SAVE_QUICK_CMDS, (_event, commands, before) =>
    quickCmdStore.saveCommands(commands, before),
  );
  registerHandle(IPC_CHANNELS.STORE_SAVE_QUICK_CMD_ALL, async (_event, commands, groups, before) => {
    // Checked before anything is saved: when it throws, the request is rejected and both lists
    // stay as they were.
    assertQuickCommandsSize(commands, groups);
    await quickCmdStore.saveAll(commands, groups, before);
  });
}

/**
 * The limit holds for both lists together: 6 MiB of commands with 5 MiB of groups is refused,
 * though each would fit alone. The import check and the combined save share it, so they agree on
 * what is too large.
 */
function assertQuickCommandsSize(commands: unknown, groups: unknown): void {
  assertIpcPayloadSize({ commands, groups }, 10 * MIB, "quick commands");
}

/**
 * Each change is stored first, then shown to the windows, and only then answered, so the page that
 * asked has been sent the new list before its request ends. If storing fails, nothing is sent.
 */
function registerCommandHistoryHandlers() {
  const store = commandHistoryStore;
  registerHandle(IPC_CHANNELS.STORE_GET_COMMAND_HISTORY, () => store.getAll());
  registerHandle(IPC_CHANNELS.STORE_SAVE_COMMAND_HISTORY, async (_event, entries) => {
    await store.saveAll(entries);
    await broadcastCommandHistory();
  });
  registerHandle(IPC_CHANNELS.STORE_APPEND_COMMAND_HISTORY, async (_event, entries) => {
    await store.appendAll(entries);
    await broadcastCommandHistory();
  });
  registerHandle(IPC_CHANNELS.STORE_REMOVE_COMMAND_HISTORY, async (_event, command) => {
    await store.removeByCommand(command);
    await broadcastCommandHistory();
  });
  registerHandle(IPC_CHANNELS.STORE_CLEAR_COMMAND_HISTORY, async () => {
    await store.clear();
    await broadcastCommandHistory();
  });
}

/** Shows every window the whole list, the one that changed it included. */
async function broadcastCommandHistory(): Promise<void> {
  // The list is read anew instead of passing on the received entries, because the store merges
  // repeated commands and drops the oldest beyond its limit.
  sendToEveryPage(IPC_CHANNELS.STORE_COMMAND_HISTORY_CHANGED, await commandHistoryStore.getAll());
}
