import assert from "node:assert/strict";
import test from "node:test";
import { openQuickCommandPanel, quickCommand } from "../../tests/support/quick-commands.ts";
import { waitUntil } from "../../tests/support/wait.ts";

test("no control character of a text reaches a shell, wherever it is pasted or sent, and the view goes along", async (t) => {
  const hostile = "a\x03b\x1a\x1cc\x1b[201~d\x7f\x9b201~\te";
  const harmless = "a␃b␚␜c␛[201~d␡\ufffd201~\te";
  const { core, page, button, sent } = await openQuickCommandPanel(t, {
    commands: [
      quickCommand("whole", "a", { command: `${hostile}\nnext` }),
      quickCommand("asks", "a", { command: "ls $what", parameters: ["what"] }),
    ],
    groups: ["a"],
  });
  core.handlers["system:clipboard-read"] = () => hostile;
  const rows = page.locator(".xterm-rows:visible");
  const paste = (area: Element, text: string) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", text);
    area.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  };
  const doors: [expected: string, send: () => Promise<unknown>][] = [
    [`\x1b[200~${harmless}\x1b[201~`, () => page.locator(".xterm-helper-textarea").evaluate(paste, hostile)],
    [`\x1b[200~${harmless}\x1b[201~`, () => rows.click({ button: "right", force: true })],
    [
      `${harmless}\r`,
      () =>
        page
          .getByRole("combobox", { name: "Command" })
          .fill(hostile)
          .then(() => page.keyboard.press("Enter")),
    ],
    [`${harmless}\nnext\r`, () => button("whole").click()],
    [
      `ls ${harmless}\r`,
      async () => {
        await button("asks").click();
        await page.getByRole("textbox", { name: "what" }).fill(hostile);
        await page.getByRole("button", { name: "Execute" }).click();
      },
    ],
  ];
  core.emit("ssh:data", "web", `\x1b[?2004h${"line\r\n".repeat(200)}prompt`);
  for (const [index, [, send]] of doors.entries()) {
    await rows.getByText("prompt").waitFor();
    await page.locator(".xterm:visible").hover();
    await page.mouse.wheel(0, -2000);
    await rows.getByText("prompt").waitFor({ state: "detached" });
    await send();
    await waitUntil(() => core.callsOf("ssh:write").length > index);
  }
  await rows.getByText("prompt").waitFor();
  const expected = doors.map(([text]) => ["web", text]);
  assert.deepEqual(await sent(doors.length), expected);
});
