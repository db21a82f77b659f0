/**
 * A server whose every answer is too much: each name that it tells is a megabyte long, or its figures come by the
 * thousand. It runs as a process of its own, so that what it needs is not counted for its client.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import type { ServerChannel } from "ssh2";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { startHostileServer } from "./hostile-server.ts";
import { frameText } from "./monitor-samples.ts";
import type { Scope } from "./ssh-server.ts";

type Excess = "long names" | "many figures";

export async function startExcessiveServer(scope: Scope, excess: Excess): Promise<ConnectionConfig> {
  const server = fork(import.meta.filename, [excess]);
  scope.after(() => server.kill("SIGKILL"));
  const [config] = await once(server, "message");
  return config as ConnectionConfig;
}

/** Where the user is shown them, these have eight characters each. */
const INVISIBLE_NAME = "\u200b".repeat(1_000_000);
const DEEP_PATH = "/a".repeat(500_000);

function processList(round: number, longName: string): string {
  const name = longName.slice(0, 4000); // Of a longer row only the beginning would be read.
  const row = [1, "root", `/bin/${name}`, round % 100, 0, 9, 9, "S", 1, name].join("\x1f");
  return `---GPU---\n0, id, ${name}, 5, 100, 200, 50, 10, 20\n---GPU_END---\n---PROC_BEGIN---\n${row}\n---PROC_END---\n`;
}

const rows = (count: number, row: (name: string, place: number) => string): string =>
  Array.from({ length: count }, (_, place) => row(place + INVISIBLE_NAME.slice(0, 450), place)).join("\n");

/** What the application's commands print, by a word of theirs. */
const ANSWERS: [word: string, answer: (round: number, name: string) => string][] = [
  ["---MON_END---", (round, name) => frameText(round, { disks: `/dev/a 8 4 4 50% /${name}` })],
  ["---PROC_END---", processList],
  ["$PWD", () => `${DEEP_PATH}\n${DEEP_PATH}`],
  ["==A==", (_, name) => `host${name}\n==A==\n`],
  ["df -PB1", () => rows(1000, (name) => `/dev/a 8 4 4 50% /${name}`)],
  ["ps aux", () => rows(9000, (name, place) => `${place} 9 ${name}`)],
  ["ss $tier", () => `---ZV_TCP_TIER----tna\n${rows(9000, (name) => `ESTAB 0 0 ${name}:1 10.0.0.1:2`)}`],
  ["CMDLINE=", (_, name) => `PID=1\nCMDLINE=${name}`],
];

function answerCommand(channel: ServerChannel, command: string, excess: Excess): void {
  const [word, answer] = ANSWERS.find(([word]) => command.includes(word)) ?? ["", () => INVISIBLE_NAME];
  if (!word.endsWith("_END---")) {
    channel.end(answer(0, INVISIBLE_NAME));
    return;
  }
  const [count, pauseMs, name] = excess === "many figures" ? [1000, 0, "name"] : [1, 1000, INVISIBLE_NAME];
  let round = 0;
  const writeMore = () => {
    const answers = Array.from({ length: count }, () => answer(round++, name));
    channel.write(answers.join(""), () => setTimeout(writeMore, pauseMs));
  };
  writeMore();
}

if (process.argv[1] === import.meta.filename) {
  const excess = process.argv[2] as Excess;
  const exec = (channel: ServerChannel, command: string) => answerCommand(channel, command, excess);
  process.send?.(await startHostileServer({ after() {} }, { exec }));
}
