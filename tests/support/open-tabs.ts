import type { TestContext } from "node:test";
import type { Page } from "playwright-core";
import type { SshSessionStatus } from "../../bridge/records/sessions.ts";
import { connection } from "./records.ts";
import { StandInCore } from "./stand-in-core.ts";
import { openWorkbenchPage } from "./workbench-page.ts";

/**
 * A window in English with a tab for each session, the first of them shown. Session, tab and title share a name; all
 * are made from the one saved connection unless the core has others.
 */
export async function openTabs(
  t: TestContext,
  statuses: Record<string, SshSessionStatus>,
  { core = new StandInCore() } = {},
) {
  if (core.connections.length === 0) core.connections = [connection()];
  core.settings = { ...core.settings, language: "en-US" };
  const names = Object.keys(statuses);
  const sessions = Object.entries(statuses).map(([id, status]) => {
    core.sessions.set(id, status);
    return {
      id,
      status,
      connectionId: core.connections[0]?.id,
      connectionName: id,
      host: `${id}.test`,
      connectedAt: 0,
    };
  });
  const tabs = names.map((id) => ({ id, kind: "session", title: id, sessionId: id, icon: "ssh" }));
  const open = JSON.stringify({ tabs, sessions, activeTabId: names[0] });
  // As after a reload, for which the page keeps note of its tabs.
  const prepare = (page: Page) =>
    page.addInitScript((text) => {
      sessionStorage["zyravik:open-tabs"] ??= text;
    }, open);
  const { page } = await openWorkbenchPage(t, { core, prepare });
  await page.getByRole("tablist", { name: "Terminal tabs" }).waitFor();
  return { core, page };
}
