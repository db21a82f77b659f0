import type { ComponentType } from "react";
import { FollowDirectorySwitch } from "../files/follow-directory-switch.tsx";
import { TransferPanel } from "../transfers/list/transfer-panel.tsx";
import { UpdateButton } from "../updates/update-pill.tsx";

/** What other subsystems show in the frame of a window. Each puts its view here; a place left out stays empty. */
export const FRAME_PLACES: {
  /** Title bar: the transfers and their list. Its button carries `data-transfer-trigger`, which the app menu presses. */
  transfers?: ComponentType;
  /** Title bar, after the version: see `UpdatePill`. */
  update?: ComponentType;
  /** Status bar, while the file manager is shown: whether it follows the terminal's directory. */
  followDirectory?: ComponentType;
} = {
  transfers: TransferPanel,
  followDirectory: FollowDirectorySwitch,
  update: UpdateButton,
};
