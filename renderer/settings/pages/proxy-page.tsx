/*
 * Edits the proxy part of the draft: the switch, the address, the port and the sign-in data.
 * Changes go to updateProxy as only the fields concerned, and reach storage when the draft is
 * saved. The address may be blank while it is typed; turning the switch or leaving the field fills
 * in the default one. The password has a component of its own, since it must tell a stored secret
 * from a typed one.
 */
import { DEFAULT_SETTINGS } from "../../../bridge/records/default-settings.ts";
import { Button } from "../../kit/button.tsx";
import { PropertyGrid } from "../../kit/field.tsx";
import { PasswordInput } from "../../kit/password-input.tsx";
import { Switch } from "../../kit/switch.tsx";
import { useText } from "../../texts/index.ts";
import { updateProxy, useDraft, useDraftStore } from "../draft-store.ts";
import { NumberSetting, SettingRow, TextSetting } from "../setting-fields.tsx";

export function ProxyPage() {
  const t = useText();
  const proxy = useDraft((draft) => draft.proxy);
  // Without an address, connections would be made past the proxy unnoticed.
  const host = proxy.host.trim() || DEFAULT_SETTINGS.proxy.host;
  return (
    <div className="settings-stack">
      <div>
        <Switch
          label={t("settingsExt.proxyEnabled")}
          checked={proxy.enabled}
          onChange={(enabled) => updateProxy({ enabled, host })}
        />
        <p className="settings-hint">{t("settingsExt.proxyProtocolHint")}</p>
      </div>
      <PropertyGrid>
        <TextSetting
          label={t("settingsExt.proxyHost")}
          layout="stacked"
          placeholder={DEFAULT_SETTINGS.proxy.host}
          value={proxy.host}
          onChange={(typed) => updateProxy({ host: typed })}
          onBlur={() => updateProxy({ host })}
        />
        <NumberSetting
          label={t("settingsExt.proxyPort")}
          layout="stacked"
          value={proxy.port || 1080}
          min={1}
          max={65_535}
          integer
          onValueChange={(port) => updateProxy({ port })}
        />
        <TextSetting
          label={t("settingsExt.proxyUsername")}
          layout="stacked"
          value={proxy.username ?? ""}
          onChange={(username) => updateProxy({ username: username || undefined })}
        />
        <ProxyPassword />
      </PropertyGrid>
      <p className="settings-hint">{t("settingsExt.proxyHint")}</p>
    </div>
  );
}

/** The stored password is encrypted and never shown in the field. Whatever the field holds was typed by the user. */
function ProxyPassword() {
  const t = useText();
  const password = useDraft((draft) => draft.proxy.password);
  // The baseline is what the draft is compared with on saving; sealProxyPassword encrypts a
  // password only if it differs from this one.
  const stored = useDraftStore(({ baseline }) => baseline.proxy.password);
  // The first typed character makes the two differ, so the field starts to show the text and the
  // clear button goes. The check for a value keeps two missing passwords from counting as a stored
  // one. Emptying the field gives undefined, which removes the password on saving.
  const isStored = Boolean(password) && password === stored;
  return (
    <SettingRow
      label={t("settingsExt.proxyPassword")}
      layout="stacked"
      after={
        isStored && (
          <Button variant="secondary" onClick={() => updateProxy({ password: undefined })}>
            {t("settings.clear")}
          </Button>
        )
      }
    >
      {(id) => (
        <PasswordInput
          id={id}
          autoComplete="new-password"
          placeholder={isStored ? t("connectionDialog.savedSecretPlaceholder") : undefined}
          value={isStored ? "" : (password ?? "")}
          onChange={(event) => updateProxy({ password: event.target.value || undefined })}
        />
      )}
    </SettingRow>
  );
}
