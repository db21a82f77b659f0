import assert from "node:assert/strict";
import { test } from "node:test";
import { openPage } from "../../tests/support/page.ts";

for (const [reason, reducedMotion, effects, moves] of [
  ["the system asks for less motion", "reduce", "on", false],
  ["effects are off", "no-preference", "off", false],
  ["neither asks for stillness", "no-preference", "on", true],
] as const) {
  test(`${moves ? "busy controls move" : "nothing moves"} when ${reason}`, async (t) => {
    const page = await openPage(t, "renderer/gallery/index.html", { query: "?theme=light", reducedMotion });
    await page.locator("html").evaluate((root, choice) => {
      root.dataset.effects = choice;
    }, effects);
    await page.getByRole("button", { name: "Dialog", exact: true }).click();
    await page.getByRole("dialog").waitFor();
    assert.equal(await page.evaluate(() => document.getAnimations().length > 0), moves);
  });
}

test("an open dialog does not fade in again after the window was moved or the theme changed", async (t) => {
  const page = await openPage(t, "renderer/gallery/index.html", { query: "?theme=light" });
  await page.getByRole("button", { name: "Dialog", exact: true }).click();
  const opacities = await page.locator(".dialog-overlay").evaluate((overlay) => {
    for (const animation of overlay.getAnimations()) animation.finish();
    return ["window-moving", "theme-switching"].flatMap((mark) =>
      [true, false].map((isSet) => {
        document.documentElement.classList.toggle(mark, isSet);
        return getComputedStyle(overlay).opacity;
      }),
    );
  });
  assert.deepEqual(opacities, ["1", "1", "1", "1"]);
});
