import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { Locator, Page } from "playwright-core";
import type { TestDisplay } from "../display.ts";
import { pointAt } from "../real-input.ts";
import { waitUntil } from "../wait.ts";

/** A window of the application in which somebody types. */
export interface TypedWindow {
  page: Page;
  id: string;
  /** Moves the pointer to where he types: a terminal, or the command bar below it. */
  point: string[];
}

/**
 * Somebody who types lines. What he does is written as arguments of xdotool: one call of that does all of it without a
 * gap.
 */
export class Typist {
  /** The lines that he has typed whole. */
  readonly lines: string[] = [];
  readonly #display: TestDisplay;
  readonly #random: (limit: number) => number;
  #count = 0;

  constructor(display: TestDisplay, random: (limit: number) => number) {
    this.#display = display;
    this.#random = random;
  }

  pick = <Value>(values: readonly Value[]): Value => values[this.#random(values.length)] as Value;

  text = (text: string): string[] => ["type", "--args", "1", "--delay", `${this.pick([40, 70, 110])}`, text];

  keys = (...names: string[]): string[] => names.flatMap((name) => ["key", "--delay", "12", name]);

  /** One of these, in seconds. */
  pause = (...lengths: number[]): string[] => ["sleep", `${this.pick(lengths)}`];

  /** A whole line, with what happens somewhere in it or before it. */
  line(interrupt = (): string[] => []): string[] {
    this.#count += 1;
    const words = ["run", `${this.#count}`, "alpha", "beta", "omega"];
    this.lines.push(words.slice(1).join(" "));
    const place = this.#random(words.length);
    return words.flatMap((word, index) => [
      ...(index === place ? interrupt() : []),
      ...this.text(index < words.length - 1 ? `${word} ` : `${word}\n`),
    ]);
  }

  clickInto = ({ point }: TypedWindow): string[] => [...point, "click", "1"];

  /** By Alt+Tab. Where the window manager has led him elsewhere, he sees that. */
  switchBackTo = ({ id }: TypedWindow): string[] => [
    ...this.keys("alt+Tab"),
    ...this.pause(0.2, 0.5),
    ...["windowactivate", "--sync", id],
  ];

  do = (input: string[]) =>
    promisify(execFile)("xdotool", input, { env: { ...process.env, DISPLAY: this.#display.name } });

  /** Moves the pointer to an element. */
  async wayTo(element: Locator): Promise<string[]> {
    await pointAt(this.#display, element);
    return ["mousemove", ...(this.#display.input("getmouselocation").match(/\d+/g) ?? []).slice(0, 2)];
  }

  /** Brings a window to the front and gives it a place on the screen. */
  async settle(page: Page, left: number): Promise<TypedWindow> {
    await page.bringToFront();
    let id = "";
    // It gets the keyboard a moment later.
    await waitUntil(
      async () => {
        id = this.#display.input("getactivewindow");
        this.#display.input("windowsize", id, "1100", "900", "windowmove", id, `${left}`, "0");
        return page.evaluate((left) => Math.abs(screenX - left) < 20 && outerWidth < 1130, left);
      },
      { intervalMs: 100 },
    );
    return { page, id, point: await this.wayTo(page.locator(".terminal-pane:visible")) };
  }
}
