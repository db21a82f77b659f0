import { create } from "zustand";
import { type AppearanceSlice, appearanceSlice } from "./appearance.ts";
import { type CommandHistorySlice, commandHistorySlice } from "./command-history.ts";
import { type DialogSlice, dialogSlice } from "./dialogs.ts";
import { type NotificationSlice, notificationSlice } from "./notifications.ts";
import { type PaneSlice, paneSlice } from "./panes.ts";

export type AppState = AppearanceSlice & PaneSlice & DialogSlice & NotificationSlice & CommandHistorySlice;

/** What the views of one window share, apart from its connections, sessions and tabs. */
export const useAppStore = create<AppState>()((...store) => ({
  ...appearanceSlice(...store),
  ...paneSlice(...store),
  ...dialogSlice(...store),
  ...notificationSlice(...store),
  ...commandHistorySlice(...store),
}));
