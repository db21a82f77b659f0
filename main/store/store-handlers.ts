import { assertIpcPayloadSize, MIB } from "../../bridge/catalogue/declare.ts";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { type IpcEvent, registerHandle } from "../ipc/frame.ts";
import { onPageGone, sendToEveryPage } from "../ipc/pages.ts";
import { allFilesWritten } from "../utils/json-file.ts";
import { stopAtQuit } from "../utils/stop-at-quit.ts";
import { PageCopies, type SharedValues } from "./page-copies.ts";
import { colorSchemeStore, commandHistoryStore, connectionStore, quickCmdStore, settingsStore } from "./stores.ts";

const pageCopies = new PageCopies();

/** Reads a value for a page, and remembers that the page has it. */
function readHandler<Name extends keyof SharedValues>(name: Name, read: () => Promise<SharedValues[Name]>) {
  return ({ pageId }: IpcEvent) =>
    pageCopies.run(pageId, async (copy) => {
      const value = await read();
      copy[name] = value;
      return value;
    });
}

/** Saves what a page has changed in the value. */
function saveHandler<Name extends keyof SharedValues>(
  name: Name,
  save: (value: SharedValues[Name], before: SharedValues[Name] | undefined) => Promise<void>,
) {
  return ({ pageId }: IpcEvent, value: SharedValues[Name]) =>
    pageCopies.run(pageId, async (copy) => {
      await save(value, copy[name]);
      copy[name] = value;
    });
}

/** Changes the library by an id, after whatever the page has asked for before. */
function queuedHandler(change: (id: string) => Promise<void>) {
  return ({ pageId }: IpcEvent, id: string) => pageCopies.run(pageId, () => change(id));
}

export function registerStoreIpcHandlers(): void {
  onPageGone((pageId) => pageCopies.forgetPage(pageId));
  stopAtQuit("files", allFilesWritten);
  registerConnectionHandlers();
  registerSettingsHandlers();
  registerQuickCommandHandlers();
  registerCommandHistoryHandlers();
  // The channel's schema has checked all else.
  registerHandle(IPC_CHANNELS.STORE_CHECK_IMPORT, (_event, lists) =>
    assertQuickCommandsSize(lists.quickCommands, lists.quickCommandGroups),
  );
}

function registerConnectionHandlers() {
  const store = connectionStore;
  registerHandle(
    IPC_CHANNELS.STORE_GET_CONNECTIONS,
    readHandler("connections", () => store.getAll()),
  );
  registerHandle(
    IPC_CHANNELS.STORE_SAVE_CONNECTIONS,
    saveHandler("connections", (connections, before) => store.saveAll(connections, before)),
  );
  registerHandle(IPC_CHANNELS.STORE_SAVE_CONNECTION, ({ pageId }, connection) =>
    pageCopies.run(pageId, async (copy) => {
      const known = copy.connections;
      const before = known?.find(({ id }) => id === connection.id);
      await store.save(connection, before);
      if (known) copy.connections = before ? known.with(known.indexOf(before), connection) : [...known, connection];
    }),
  );
  registerHandle(IPC_CHANNELS.STORE_DELETE_CONNECTION, ({ pageId }, deletedId) =>
    pageCopies.run(pageId, async (copy) => {
      await store.delete(deletedId);
      // Should the page save it again, from a backup for example, it is a new connection.
      copy.connections = copy.connections?.filter(({ id }) => id !== deletedId);
    }),
  );
  registerHandle(
    IPC_CHANNELS.STORE_GET_FOLDERS,
    readHandler("folders", () => store.getFolders()),
  );
  registerHandle(
    IPC_CHANNELS.STORE_SAVE_FOLDERS,
    saveHandler("folders", (folders, before) => store.saveFolders(folders, before)),
  );
  registerHandle(
    IPC_CHANNELS.STORE_TRASH_FOLDER,
    queuedHandler((id) => store.trashFolder(id)),
  );
  registerHandle(IPC_CHANNELS.STORE_GET_CONNECTION_TRASH, () => store.getTrash());
  registerHandle(
    IPC_CHANNELS.STORE_RESTORE_CONNECTION_TRASH,
    queuedHandler((id) => store.restoreTrash(id)),
  );
  registerHandle(IPC_CHANNELS.STORE_DELETE_CONNECTION_TRASH, (_event, id) => store.deleteTrash(id));
  registerHandle(IPC_CHANNELS.STORE_EMPTY_CONNECTION_TRASH, () => store.emptyTrash());
}

function registerSettingsHandlers() {
  registerHandle(
    IPC_CHANNELS.STORE_GET_SETTINGS,
    readHandler("settings", () => settingsStore.get()),
  );
  registerHandle(
    IPC_CHANNELS.STORE_SAVE_SETTINGS,
    saveHandler("settings", (settings, before) => settingsStore.save(settings, before)),
  );
  const getSchemes = readHandler("colorSchemes", () => colorSchemeStore.getAll());
  registerHandle(IPC_CHANNELS.STORE_GET_COLOR_SCHEMES, getSchemes);
  registerHandle(
    IPC_CHANNELS.STORE_SAVE_COLOR_SCHEMES,
    saveHandler("colorSchemes", (schemes, before) => colorSchemeStore.saveAll(schemes, before)),
  );
  registerHandle(IPC_CHANNELS.STORE_RESET_COLOR_SCHEMES, async (event) => {
    await colorSchemeStore.reset();
    return getSchemes(event);
  });
}

function registerQuickCommandHandlers() {
  registerHandle(
    IPC_CHANNELS.STORE_GET_QUICK_CMDS,
    readHandler("quickCommands", () => quickCmdStore.getAll()),
  );
  registerHandle(
    IPC_CHANNELS.STORE_GET_QUICK_CMD_GROUPS,
    readHandler("quickCommandGroups", () => quickCmdStore.getGroups()),
  );
  registerHandle(
    IPC_CHANNELS.STORE_SAVE_QUICK_CMDS,
    saveHandler("quickCommands", (commands, before) => quickCmdStore.saveCommands(commands, before)),
  );
  registerHandle(IPC_CHANNELS.STORE_SAVE_QUICK_CMD_ALL, ({ pageId }, commands, groups) =>
    pageCopies.run(pageId, async (copy) => {
      assertQuickCommandsSize(commands, groups);
      await quickCmdStore.saveAll(commands, groups, { commands: copy.quickCommands, groups: copy.quickCommandGroups });
      Object.assign(copy, { quickCommands: commands, quickCommandGroups: groups });
    }),
  );
}

function assertQuickCommandsSize(commands: unknown, groups: unknown): void {
  assertIpcPayloadSize({ commands, groups }, 10 * MIB, "quick commands");
}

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
  sendToEveryPage(IPC_CHANNELS.STORE_COMMAND_HISTORY_CHANGED, await commandHistoryStore.getAll());
}
