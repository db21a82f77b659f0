import type { MouseEvent } from "react";
import type { QuickCommand } from "../../bridge/records/quick-commands.ts";
import { connectionOf } from "../sessions/reconnect.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { notify } from "../state/notify.ts";
import { sessionInFront } from "../state/tabs.ts";
import type { SendMode } from "../state/workbench-store.ts";
import { runCommandLine } from "../terminal/run-command-line.ts";
import { terminalInstanceMap } from "../terminal/terminal-cache.ts";
import { t } from "../texts/index.ts";
import { useQuickCommandStore } from "./quick-command-store.ts";

/**
 * A click by the pointer leaves the focus to the terminal, where the answer appears. A double click, by which files and
 * connections open, runs the command once.
 */
export function runByClick(event: MouseEvent, command: QuickCommand, mode: SendMode): void {
  if (event.detail > 1) return;
  const { tabs, activeTabId } = useConnectionStore.getState();
  const tab = tabs.find(({ id }) => id === activeTabId);
  if (event.detail > 0 && tab?.kind === "session") terminalInstanceMap.get(tab.sessionId)?.widget.focus();
  runQuickCmd(command, mode);
}

/** Runs a command, after asking for the values that it takes. */
function runQuickCmd(command: QuickCommand, mode: SendMode): void {
  const sessionId = sessionInFront(useConnectionStore.getState());
  if (command.parameters.length === 0) executeCommand(command.command, mode, sessionId);
  else useQuickCommandStore.setState({ dialog: { kind: "parameters", command, sessionId } });
}

/** Sends a command to the given session, or to every connected session of the window. */
export function executeCommand(text: string, mode: SendMode, sessionId: string | undefined): void {
  const { sessions } = useConnectionStore.getState();
  if (mode === "all") {
    const connected = [...sessions.values()].filter(({ status }) => status === "connected");
    if (connected.length === 0) {
      notify("warning", t("quickCmd.noConnectedSession"));
      return;
    }
    for (const { id } of connected) execOnSession(id, text);
    notify("info", t("quickCmdExt.sentToSessions", { count: connected.length }));
    return;
  }
  if (sessionId && sessions.get(sessionId)?.status === "connected") execOnSession(sessionId, text);
  else notify("warning", t("quickCmd.connectToServerFirst"));
}

function execOnSession(sessionId: string, text: string): void {
  const session = useConnectionStore.getState().sessions.get(sessionId);
  if (session?.status !== "connected") return;
  const connection = connectionOf(sessionId);
  const host = session.host || connection?.host;
  // The history gets the command with its values: the shell would take the variables for empty ones.
  runCommandLine(sessionId, host ? replaceVars(text, host, connection?.username ?? "", connection?.port ?? 22) : text);
}

/**
 * Replaces the variables with the values of the session's connection: `${host}` anywhere, `$host` only as a whole word.
 * One that the command itself gives a value is the shell's own.
 */
function replaceVars(text: string, host: string, user: string, port: number): string {
  const values = Object.entries({ host, user, port: String(port) }).filter(([name]) => !setsVariable(text, name));
  // The values are passed as functions, because "$&" and the like have a meaning in a replacement text.
  const braced = values.reduce((result, [name, value]) => result.replaceAll(`\${${name}}`, () => value), text);
  return values.reduce(
    (result, [name, value]) => result.replace(new RegExp(`\\$${name}(?!\\w)`, "g"), () => value),
    braced,
  );
}

/** Whether a command gives a variable a value: in a loop, by `read`, or by an assignment other than `host=$host`. */
function setsVariable(command: string, name: string): boolean {
  const begin = String.raw`(?:^|[;&|({\n]|\b(?:do|then|else|while|export|local)\s)\s*`;
  const loop = String.raw`for\s+${name}\s+in\b`;
  const input = String.raw`read\s[^;&|\n]*\b${name}\b`;
  const assignment = String.raw`${name}=(?!["']?\$\{?${name}\b)`;
  return new RegExp(`${begin}(?:${loop}|${input}|${assignment})`).test(command);
}

/** Puts in what the user typed for each parameter; one left out counts as empty. */
export function fillParameters(text: string, names: string[], values: Record<string, string>): string {
  return names.reduce((result, name) => result.replaceAll(`$${name}`, () => values[name] ?? ""), text);
}
