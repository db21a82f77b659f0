import type { ComponentType } from "react";
import { CommandInput } from "../command-bar/command-input.tsx";
import { TabBar } from "../tabs/tab-bar.tsx";

const Pending = () => null;

/** What stands around the terminals. Each part is put here in place of the one that waits for it. */
export const VIEW_PARTS: {
  TabBar: ComponentType;
  /** Lies over the whole area while the active tab is an empty one. */
  Welcome: ComponentType;
  CommandInput: ComponentType<{ sessionId: string }>;
} = { TabBar, Welcome: Pending, CommandInput };
