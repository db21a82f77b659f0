import { Switch } from "../kit/switch.tsx";
import { useSftpStore } from "../state/sftp-store.ts";
import { useText } from "../texts/index.ts";

/** The switch in the status bar that makes the file manager follow the directory of the terminal. */
export function FollowDirectorySwitch() {
  const t = useText();
  const syncEnabled = useSftpStore((state) => state.syncEnabled);
  return (
    <Switch
      checked={syncEnabled}
      onChange={useSftpStore.getState().toggleSync}
      label={t("statusBar.followDirectory")}
      tooltip={t(syncEnabled ? "statusBar.followDirectoryOn" : "statusBar.followDirectoryOff")}
    />
  );
}
