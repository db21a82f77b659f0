/*
 * Drives the quick-command panel in a real page with pointer and keyboard, and checks where
 * dragged commands and groups land. Each pointer test presses on an element with take, moves with
 * pointAt and lets go of the button, then reads the result from the panel or from the stored
 * lists. Between these steps the tests wait for marks or for a group to open, because a drop uses
 * the place recorded by the last drag event. The last test sends its own drag events instead, so
 * that no drag of the panel is under way.
 */
import assert from "node:assert/strict";
import test from "node:test";
import type { Locator, Page } from "playwright-core";
import { openQuickCommandPanel, quickCommand } from "../../tests/support/quick-commands.ts";
import { waitUntil } from "../../tests/support/wait.ts";

/** Moves the pointer to a place inside an element, given as a share of its width, in steps as a hand does. */
async function pointAt(page: Page, element: Locator, share: number): Promise<void> {
  const box = await element.boundingBox();
  assert.ok(box);
  const [x, y] = [box.x + box.width * share, box.y + box.height / 2];
  await page.mouse.move(x, y, { steps: 4 });
  // The browser sends the event for entering an element first, and the one for moving over it only after a further
  // move.
  await page.mouse.move(x, y + 1);
}

/**
 * Only presses the button. The browser starts the drag with the next move, which pointAt makes.
 */
async function take(page: Page, element: Locator): Promise<void> {
  await element.hover();
  await page.mouse.down();
}

const landingMark = (page: Page) => page.locator(".lands-before, .lands-after");
const anyMark = (page: Page) => page.locator(".lands-before, .lands-after, .is-dragged, .is-drop-target");

// On a command, shares below 0.35 mean in front of it, others behind it. At 0.5 of b, the next
// command is c, so a goes in front of c: b a c. At 0.8 of c nothing follows, so a goes to the end.
// At 0.5 of a, the next command is b itself, so the order stays.
for (const [dragged, target, share, expected] of [
  ["c", "a", 0.2, ["c", "a", "b"]],
  ["a", "b", 0.5, ["b", "a", "c"]],
  ["a", "c", 0.8, ["b", "c", "a"]],
  ["b", "a", 0.5, ["a", "b", "c"]],
] as const) {
  test(`${dragged} dropped on ${target} at ${share} of its width gives ${expected.join(" ")}`, async (t) => {
    const commands = ["a", "b", "c"].map((name) => quickCommand(name, "g"));
    const { page, button, shows } = await openQuickCommandPanel(t, { commands, groups: ["g"] });
    await take(page, button(dragged));
    await pointAt(page, button(target), share);
    await landingMark(page).waitFor();
    await page.mouse.up();
    // The case that keeps its order would pass the next check even before the drop, so the end of
    // the drag is awaited first.
    await anyMark(page).waitFor({ state: "detached" });
    await shows(...expected);
  });
}

test("a command held over another group opens it, and lands there though its own button has gone", async (t) => {
  const commands = [quickCommand("a1", "a"), quickCommand("b1", "b"), quickCommand("b2", "b"), quickCommand("a2", "a")];
  const { page, button, tag, shows, stored } = await openQuickCommandPanel(t, { commands, groups: ["a", "b"] });
  await take(page, button("a1"));
  // The pointer rests here until the hover delay has passed and group b replaces the commands of
  // group a, the dragged button included.
  await pointAt(page, tag("b"), 0.5);
  await shows("b1", "b2");
  await pointAt(page, button("b2"), 0.1);
  await landingMark(page).waitFor();
  await page.mouse.up();
  await shows("b1", "a1", "b2");
  await waitUntil(() => stored().commands.filter(({ groupId }) => groupId === "b").length === 3);

  // Nor does a drag leave anything behind that is cancelled after its button has left the page.
  await take(page, button("b1"));
  // Group a now holds only a2, since a1 went to group b above.
  await pointAt(page, tag("a"), 0.5);
  await shows("a2");
  await page.keyboard.press("Escape");
  await page.mouse.up();
  await anyMark(page).waitFor({ state: "detached" });
  await shows("a2");
});

test("a command dropped on a tag joins that group, which opens; groups are put in order by their tags", async (t) => {
  const commands = [quickCommand("one", "a"), quickCommand("loose")];
  const { page, button, tag, shows, stored } = await openQuickCommandPanel(t, { commands, groups: ["a", "b", "c"] });
  await tag("Ungrouped").click();
  await take(page, button("loose"));
  await pointAt(page, tag("b"), 0.5);
  await page.mouse.up();
  await shows("loose");
  // The command loose was on view before the drop as well. Only the disappearance of this tag
  // shows that no command is left without a group.
  await tag("Ungrouped").waitFor({ state: "detached" });

  await take(page, tag("a"));
  await pointAt(page, tag("c"), 0.8);
  await landingMark(page).waitFor();
  await page.mouse.up();
  await waitUntil(
    () =>
      stored()
        .groups.map(({ id }) => id)
        .join("") === "bca",
  );
  // Joining a group by its tag keeps the place in the list of all commands, so the index is still
  // 1.
  assert.equal(stored().commands[1]?.groupId, "b");
});

test("what is dragged from another program is not accepted", async (t) => {
  const commands = [quickCommand("a", "g"), quickCommand("b", "g")];
  const { button, tag, shows } = await openQuickCommandPanel(t, { commands, groups: ["g"] });
  for (const target of [button("a"), tag("g")]) {
    const isAccepted = await target.evaluate((element, foreign) => {
      const dataTransfer = new DataTransfer();
      // The text is the id of an existing command, so a refusal cannot come from an unknown id.
      // What counts is that the drag store holds neither a command nor a group.
      dataTransfer.setData("text/plain", foreign);
      // dispatchEvent returns false once a handler has called preventDefault, which is how an
      // element accepts a drag.
      const send = (type: string) =>
        !element.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
      return ["dragover", "drop"].some(send);
    }, commands[1]?.id ?? "");
    assert.equal(isAccepted, false);
  }
  await shows("a", "b");
});
