import { create } from "zustand";
import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";

export interface ChmodRequest {
  sessionId: string;
  paths: readonly string[];
  /** What the dialog starts from. */
  permissions: string;
}

export interface PropertiesInfo {
  sessionId: string;
  /** As it is listed: a link is a link. */
  entry: RemoteFileEntry;
  /** As the server has it now, links followed. */
  stat: RemoteFileEntry;
}

interface OpenDialogs {
  chmodDialog: ChmodRequest | null;
  propertiesInfo: PropertiesInfo | null;
}

export const useFileDialogStore = create<OpenDialogs>(() => ({ chmodDialog: null, propertiesInfo: null }));

export const closeFileDialogs = (): void => useFileDialogStore.setState({ chmodDialog: null, propertiesInfo: null });
