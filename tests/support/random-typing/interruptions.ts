import type { TypedWindow, Typist } from "./typist.ts";

/** What lies before somebody who types. */
export interface Desk {
  typist: Typist;
  own: TypedWindow;
  second: TypedWindow;
  /** A window of another program. */
  other: { id: string; point: string[] };
  /** By which the window manager goes to another window. The page sees nothing of Super. */
  switchKeys: string[];
  /** Where the tab and a file of his own window are. */
  tab: string[];
  file: string[];
  /** Each of these happens while he types on. */
  askQuestion(): void;
  holdUpPage(): void;
  holdUpCore(): void;
  dropLinks(): void;
  /** Nobody who types waits for that, as xdotool does in the middle of a line. */
  raiseSecond(): void;
  /** The program that owns the clipboard hangs from now on. */
  hangClipboard(): void;
}

type Interruption = (desk: Desk) => string[];

const meanwhile =
  (begin: (desk: Desk) => void): Interruption =>
  (desk) => {
    begin(desk);
    return [];
  };

/** What he does himself in the middle of a line, or what must not disturb him: the line runs whole. */
export const ORDINARY: Record<string, Interruption> = {
  "nothing happens": () => [],
  "he pauses": ({ typist }) => typist.pause(0.3, 0.5, 0.7, 1, 1.6),
  "he deletes a word": ({ typist }) => [
    ...typist.text("oops"),
    ...typist.keys("ctrl+w"),
    ...typist.pause(0, 0.55, 0.65, 0.8, 1.2),
  ],
  "he deletes letters": ({ typist }) => [...typist.text("ab"), ...typist.keys("BackSpace", "BackSpace")],
  "he goes through the line": ({ typist }) => [
    ...typist.keys(typist.pick(["Home", "ctrl+a"])),
    ...typist.pause(0, 0.2, 0.7),
    ...typist.keys("End"), // Ctrl+E would hide the files too.
  ],
  "he presses a modifier": ({ typist }) => typist.keys(typist.pick(["Shift_L", "Control_L", "Alt_L"])),
  "he presses Control twice": ({ typist }) => typist.keys("Control_L", "Control_L"),
  "he turns the wheel": ({ own }) => [...own.point, "click", "4", "click", "5"],
  "he pastes a blank": ({ typist }) => typist.keys(typist.pick(["ctrl+shift+v", "shift+Insert"])),
  "he looks at another window": ({ typist, own, switchKeys }) => [
    ...typist.keys(typist.pick(switchKeys)),
    ...typist.pause(0.1, 0.3, 0.7, 1.5),
    ...typist.switchBackTo(own),
  ],
  "he clicks into another program": ({ typist, other, own }) => [
    ...[...other.point, "click", "1"],
    ...typist.pause(0.2, 0.5, 1.1, 2),
    ...typist.pick([typist.clickInto(own), typist.switchBackTo(own)]),
  ],
  "he types a line in his second window": ({ typist, own, second }) => [
    ...typist.clickInto(second),
    ...typist.line(),
    ...typist.pause(0, 0.3),
    ...typist.pick([typist.clickInto(own), typist.switchBackTo(own)]),
  ],
  "he types a line in another tab": ({ typist }) => [
    ...typist.keys("ctrl+3"),
    ...typist.pause(0, 0.3, 0.8),
    ...typist.line(),
    ...typist.keys("ctrl+2"),
  ],
  "he leaves another shell": ({ typist }) => [
    ...typist.keys("ctrl+3"),
    ...typist.pause(0.3),
    ...typist.pick([typist.text("exit\n"), typist.keys("ctrl+d")]),
    ...typist.pause(0.25, 0.4, 0.8),
    ...typist.keys("ctrl+2"),
    ...typist.pause(0.2),
    // Enter connects it again, for the next time.
    ...typist.keys("ctrl+3"),
    ...typist.pause(0.7),
    ...typist.keys("Return"),
    ...typist.pause(2),
    ...typist.keys("ctrl+2"),
  ],
  "he looks at an empty tab": ({ typist }) => [
    ...typist.keys("ctrl+1"),
    ...typist.pause(0, 0.2, 0.8),
    ...typist.keys("ctrl+2"),
  ],
  "he finds a word": ({ typist }) => [
    ...typist.keys("ctrl+f"),
    ...typist.pause(0.3),
    ...typist.text("find"),
    ...typist.keys("Escape"),
    ...typist.pause(0, 0.2),
  ],
  "he writes into a document": ({ typist, file, own }) => [
    ...[...file, "click", "--repeat", "2", "--delay", "60", "1"],
    ...typist.pause(1.5),
    ...typist.text("note\n"),
    ...typist.keys("ctrl+s"),
    ...typist.pause(1.5),
    ...typist.keys("ctrl+w"),
    ...typist.pause(0.3, 0.8),
    ...typist.clickInto(own),
  ],
  "he begins a connection and discards it": ({ typist }) => [
    ...typist.keys("ctrl+n"),
    ...typist.pause(1, 1.5),
    ...typist.text("name"),
    ...typist.keys("Escape"),
    ...typist.pause(0.8, 1.2),
    // From "Save" to "Discard".
    ...typist.keys("shift+Tab", "shift+Tab", "Return"),
    ...typist.pause(0.3),
  ],
  "he looks at the settings": ({ typist }) => [
    ...typist.keys("ctrl+comma"),
    ...typist.pause(1, 1.5),
    ...typist.keys("Escape"),
    ...typist.pause(0.3),
  ],
  "he hides something for a moment": ({ typist }) => {
    const key = typist.pick(["alt+Left", "alt+Down", "ctrl+shift+k"]);
    return [...typist.keys(key), ...typist.pause(0, 0.3), ...typist.keys(key)];
  },
  "he changes the size": ({ typist }) => [
    ...typist.keys("ctrl+equal"),
    ...typist.pause(0, 0.3),
    ...typist.keys("ctrl+0"),
  ],
  "he looks at the menu of a tab": ({ typist, tab }) => [
    ...[...tab, "click", "3"],
    ...typist.pause(0.4),
    ...typist.keys("Escape"),
    ...typist.pause(0.1),
  ],
  "he clicks on a file": ({ typist, file, own }) => [
    ...[...file, "click", "1"],
    ...typist.pause(0, 0.3),
    ...typist.clickInto(own),
  ],
  "a question comes up": meanwhile((desk) => desk.askQuestion()),
  "the page is held up": meanwhile((desk) => desk.holdUpPage()),
  "the core is held up": meanwhile((desk) => desk.holdUpCore()),
};

/** These take a part of the line away: then nothing of it runs, and he can see why. */
export const HARMFUL: Record<string, Interruption> = {
  "another program takes the keyboard": ({ typist, other, own }) => [
    ...["windowfocus", "--sync", other.id],
    ...typist.text(typist.pick(["", "z", "zzz"])),
    ...typist.pause(0, 0.1, 0.3, 0.5, 1),
    ...["windowfocus", "--sync", own.id],
  ],
  "the second window comes late": meanwhile((desk) => desk.raiseSecond()),
  "the clipboard hangs": (desk) => {
    desk.hangClipboard();
    return desk.typist.keys("ctrl+shift+v");
  },
  "the link is lost": meanwhile((desk) => desk.dropLinks()),
};
