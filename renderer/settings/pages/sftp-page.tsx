/*
 * Edits the default local and remote folders and whether a download asks for its place. The local
 * path cannot be typed: it comes from the system's folder picker or is cleared by a button. The
 * remote path is free text that goes into the draft as typed and is put in order when the field is
 * left. Changes go through updateSftp into the draft, so nothing is stored before that is saved.
 */
import { FolderOpen, X } from "lucide-react";
import { MAX_REMOTE_PATH_LENGTH } from "../../../bridge/limits.ts";
import { Button } from "../../kit/button.tsx";
import { PropertyGrid } from "../../kit/field.tsx";
import { Switch } from "../../kit/switch.tsx";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { useText } from "../../texts/index.ts";
import { updateSftp, useDraft } from "../draft-store.ts";
import { TextSetting } from "../setting-fields.tsx";

export function SftpPage() {
  const t = useText();
  const sftp = useDraft((draft) => draft.sftp);

  const selectDirectory = async () => {
    try {
      const defaultLocalPath = await window.zyravik.system.selectDirectory({ title: t("settingsExt.selectDirectory") });
      // A result without a path, such as an empty one, leaves the old folder in place.
      if (defaultLocalPath) updateSftp({ defaultLocalPath });
    } catch (error) {
      // The general text stands in when the error yields no message.
      notify("error", errorMessage(error) || t("settingsExt.selectDirectoryFailed"));
    }
  };

  const normalizeRemotePath = () => {
    const path = sftp.defaultRemotePath.trim();
    // A leading slash or tilde counts: ~/logs with blanks around it becomes ~/logs, while srv/logs
    // brings a warning and becomes /.
    const isAbsolute = /^[/~]/.test(path);
    // An empty field turns into / without a warning.
    if (path && !isAbsolute) notify("warning", t("settingsExt.remotePathMustBeAbsolute"));
    updateSftp({ defaultRemotePath: isAbsolute ? path : "/" });
  };

  return (
    <PropertyGrid columns={1} aligned>
      <TextSetting
        label={t("settings.defaultLocalPath")}
        readOnly
        maxLength={32_768}
        placeholder={t("settingsExt.downloadFolderPlaceholder")}
        value={sftp.defaultLocalPath}
        after={
          <>
            <Button
              iconOnly
              variant="secondary"
              icon={<FolderOpen aria-hidden="true" />}
              tooltip={t("settingsExt.selectDirectory")}
              aria-label={t("settingsExt.selectDefaultDirectory")}
              onClick={selectDirectory}
            />
            {sftp.defaultLocalPath && (
              <Button
                iconOnly
                variant="secondary"
                icon={<X aria-hidden="true" />}
                tooltip={t("settings.clear")}
                aria-label={t("settings.clear")}
                onClick={() => updateSftp({ defaultLocalPath: "" })}
              />
            )}
          </>
        }
      />
      <TextSetting
        label={t("settings.defaultRemotePath")}
        maxLength={MAX_REMOTE_PATH_LENGTH}
        value={sftp.defaultRemotePath}
        onChange={(defaultRemotePath) => updateSftp({ defaultRemotePath })}
        onBlur={normalizeRemotePath}
      />
      <Switch
        label={t("settingsExt.askDownloadLocation")}
        checked={sftp.askDownloadLocation}
        onChange={(askDownloadLocation) => updateSftp({ askDownloadLocation })}
      />
    </PropertyGrid>
  );
}
