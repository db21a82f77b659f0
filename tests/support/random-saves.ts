import { writeSync } from "node:fs";
import { openStoredData } from "./stored-data.ts";

/**
 * A core whose two windows save at random, each from its own copies. After every answer it prints which value is stored
 * now: "settings/page1 17". It gets the data directory as its argument, and runs until it is killed.
 */
const data = await openStoredData(process.argv[2]);
data.registerHandlers();

const pick = <Item>(items: readonly Item[]): Item => items[Math.floor(Math.random() * items.length)] as Item;
let count = Date.now();

async function saveForever(pageName: "page1" | "page2") {
  const { store } = data.openBridgedPage().zyravik;
  const connections = await store.getConnections();
  const commands = await store.getQuickCommands();
  const settings = await store.getSettings();
  const saves = {
    connection: () => {
      const connection = pick(connections);
      const before = { ...connection };
      Object.assign(connection, { [pageName]: count });
      return [connection.id, store.saveConnection(connection, before)] as const;
    },
    connections: () => {
      const before = structuredClone(connections);
      const connection = pick(connections);
      Object.assign(connection, { [pageName]: count });
      return [connection.id, store.saveConnections(connections, before)] as const;
    },
    commands: () => {
      const before = structuredClone(commands);
      const command = pick(commands.filter(({ id }) => id.startsWith(pageName)));
      command.createdAt = count;
      return [command.id, store.saveQuickCommands(commands, before)] as const;
    },
    settings: () => {
      const before = structuredClone(settings);
      Object.assign(settings.terminal, { [pageName]: count });
      return ["settings", store.saveSettings(settings, before)] as const;
    },
  };
  for (;;) {
    const saved = ++count;
    const [record, answer] = pick(Object.values(saves))();
    await answer;
    writeSync(1, `${record}/${pageName} ${saved}\n`);
  }
}

await Promise.all([saveForever("page1"), saveForever("page2")]);
