/*
 * Draws the security tab from one shared store, which holds what the vault last reported and also
 * the passwords being typed. Mounting the page starts a refresh, and its three sections redraw as
 * the results arrive. The recovery form and the revoke buttons hand their work to functions of the
 * store, which report the outcome as a notice and reload the state after a success. Because the
 * typed text lives in the store and not in the components, it survives a switch to another
 * settings tab.
 */
import { ShieldCheck, Trash2 } from "lucide-react";
import { type FormEvent, useEffect, useState } from "react";
import { MAX_TRUSTED_DEVICES } from "../../../bridge/limits.ts";
import { Banner } from "../../kit/banner.tsx";
import { Button } from "../../kit/button.tsx";
import { FormSection, PropertyGrid } from "../../kit/field.tsx";
import { formatDateTime } from "../../kit/format.ts";
import { joinClasses } from "../../kit/join-classes.ts";
import { PasswordInput } from "../../kit/password-input.tsx";
import type { Confirm } from "../../kit/question/confirm.ts";
import { type PlainTextKey, useText } from "../../texts/index.ts";
import { useDraftStore } from "../draft-store.ts";
import { SettingRow } from "../setting-fields.tsx";
import {
  changeCredentialPassword,
  type Passwords,
  refreshVaultState,
  revokeDevice,
  useVaultStore,
} from "./vault-store.ts";
import "./security-page.css";

/** The state of the credential vault. What is done here takes effect at once and is no part of the draft. */
export function SecurityPage({ confirm }: { confirm: Confirm }) {
  // Stays null until a first status has been read, and the recovery form is left out until then,
  // since its fields depend on whether a password exists. A later refresh that fails keeps the old
  // status, so the form stays with its text.
  const status = useVaultStore((state) => state.status);
  // The void drops the promise, because React would take a returned value for a cleanup function.
  // A rejection from either vault call is caught inside the refresh.
  useEffect(() => void refreshVaultState(), []);
  return (
    <>
      <VaultSummary />
      {status && (
        <RecoveryForm hasRecovery={status.portableRecoveryAvailable} opensHere={status.currentDeviceId !== undefined} />
      )}
      <Devices confirm={confirm} />
    </>
  );
}

/**
 * Subscribes to the whole store, so it also redraws on each typed character. The retry button runs
 * the full refresh, devices included, and not just the status call that failed.
 */
function VaultSummary() {
  const t = useText();
  const { status, devices, isLoading, error } = useVaultStore();
  // Loading outranks a known status: during a refresh the badge reads "loading" and loses its
  // ready look even if recovery was on before. Only when loading is over does a null status count
  // as unavailable.
  const isReady = !isLoading && status?.portableRecoveryAvailable;
  let state: PlainTextKey = isReady ? "settingsExt.recoveryEnabled" : "settingsExt.recoveryDisabled";
  if (isLoading) state = "settingsExt.loading";
  else if (!status) state = "settingsExt.statusUnavailable";
  return (
    <FormSection className="settings-stack">
      <div className="settings-security__line">
        <ShieldCheck aria-hidden="true" />
        <div>
          <strong>{t("settingsExt.credentialsProtected")}</strong>
          <p className="settings-hint">{t("settingsExt.deviceLimit", { count: MAX_TRUSTED_DEVICES })}</p>
        </div>
        <span className={joinClasses("settings-security__state", isReady && "is-ready")}>{t(state)}</span>
      </div>
      {status && (
        <p className="settings-hint">
          {t(status.autoUnlockAvailable ? "settingsExt.autoUnlockEnabled" : "settingsExt.autoUnlockUnavailable")}
          {" · "}
          {t("settingsExt.deviceCount", { count: devices.length })}
        </p>
      )}
      {error && (
        <div className="settings-row">
          <Banner tone="error">{error}</Banner>
          <Button variant="secondary" onClick={refreshVaultState}>
            {t("settingsExt.retry")}
          </Button>
        </div>
      )}
    </FormSection>
  );
}

/**
 * Sets, changes or replaces the recovery password, depending on the two flags. With no password
 * yet it asks for a new one and its confirmation; with one it also asks for the current one; once
 * the user has chosen "forgotten" it drops the current one again. That choice is offered only if a
 * current device id is known.
 */
function RecoveryForm({ hasRecovery, opensHere }: { hasRecovery: boolean; opensHere: boolean }) {
  const t = useText();
  const { passwords, hasForgotten, isLoading, isChangingPassword } = useVaultStore();
  const isSaving = useDraftStore((state) => state.isSaving);
  const [isVisible, setVisible] = useState(false);
  // Without preventDefault the browser would submit the form itself and reload the page. The
  // outcome needs no handling here, since the store function turns failures into notices.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void changeCredentialPassword();
  };
  // A plain function that returns elements, not a component: a component defined here would be a
  // new type on each render, and the input would be remounted and lose focus at every keystroke.
  // The store merges only its top level, so a change must write the whole passwords object, with
  // the other two entries copied.
  const field = (name: keyof Passwords, label: PlainTextKey) => (
    <SettingRow label={t(label)}>
      {(id) => (
        <PasswordInput
          id={id}
          autoComplete="new-password"
          autoFocus={hasForgotten && name === "next"}
          isVisible={isVisible}
          onVisibilityChange={setVisible}
          tabSkipsEye={name !== "confirmation"}
          value={passwords[name]}
          onChange={(event) => useVaultStore.setState({ passwords: { ...passwords, [name]: event.target.value } })}
        />
      )}
    </SettingRow>
  );
  // The key on the grid changes when hasForgotten flips, which remounts the inputs. This is what
  // lets autoFocus act on the new password field, as it works only on mount. The submit button is
  // also blocked while the settings draft is being saved.
  return (
    <FormSection title={t("settingsExt.portableRecovery")}>
      <form className="settings-stack" onSubmit={submit}>
        {hasForgotten && <p className="settings-hint">{t("credentialVault.replaceHint")}</p>}
        <PropertyGrid key={`${hasForgotten}`} columns={1} aligned>
          {hasRecovery && !hasForgotten && field("current", "settingsExt.currentRecoveryPassword")}
          {field("next", hasRecovery ? "settingsExt.newRecoveryPassword" : "settingsExt.recoveryPassword")}
          {field("confirmation", "settingsExt.confirmPassword")}
        </PropertyGrid>
        <div className="settings-row">
          <Button type="submit" variant="primary" loading={isChangingPassword || isLoading} disabled={isSaving}>
            {t(hasRecovery ? "settingsExt.updateRecovery" : "settingsExt.enableRecovery")}
          </Button>
          {hasRecovery && opensHere && !hasForgotten && (
            <Button onClick={() => useVaultStore.setState({ hasForgotten: true })}>
              {t("credentialVault.forgotten")}
            </Button>
          )}
        </div>
      </form>
    </FormSection>
  );
}

/**
 * Lists the devices beneath at most one message: loading, failed or empty. "No devices" appears
 * only after a successful load, so a failure is not mistaken for an empty list. Rows from an
 * earlier load stay in view during a refresh or after a failed one. The current device gets no
 * revoke button.
 */
function Devices({ confirm }: { confirm: Confirm }) {
  const t = useText();
  const { devices, isLoading, hasDeviceListFailed } = useVaultStore();
  return (
    <FormSection
      className="settings-stack"
      title={t("settingsExt.authorizedDevices", { count: devices.length, max: MAX_TRUSTED_DEVICES })}
    >
      {isLoading && (
        <p className="settings-hint" role="status">
          {t("settingsExt.loading")}
        </p>
      )}
      {!isLoading && hasDeviceListFailed && <Banner tone="error">{t("settingsExt.deviceListFailed")}</Banner>}
      {!isLoading && !hasDeviceListFailed && devices.length === 0 && (
        <p className="settings-hint">{t("settingsExt.noAuthorizedDevices")}</p>
      )}
      <ul className="settings-stack">
        {devices.map((device) => (
          <li key={device.id} className="settings-security__line">
            <div>
              <strong>{device.name}</strong>
              {device.current && ` (${t("settingsExt.currentDevice")})`}
              <p className="settings-hint">
                {t("settingsExt.deviceDates", {
                  added: formatDateTime(device.addedAt),
                  used: formatDateTime(device.lastUsedAt),
                })}
              </p>
            </div>
            {!device.current && (
              <Button
                iconOnly
                variant="danger"
                size="compact"
                icon={<Trash2 aria-hidden="true" />}
                tooltip={t("settingsExt.revokeDevice")}
                aria-label={t("settingsExt.revokeNamedDevice", { name: device.name })}
                onClick={() => revokeDevice(device, confirm)}
              />
            )}
          </li>
        ))}
      </ul>
    </FormSection>
  );
}
