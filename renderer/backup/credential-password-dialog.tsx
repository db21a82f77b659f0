/*
 * Asks for the password that protects the secrets of a backup, be it for an export, an import or a
 * new password. The mode picks the texts and whether the password is typed twice. Submitting hands
 * the password to the caller and waits: the caller closes the dialog on success, and a rejection
 * comes back as a message below the inputs. While it waits, the dialog cannot be closed.
 */
import { type FormEvent, useState } from "react";
import { MIN_VAULT_PASSWORD_LENGTH } from "../../bridge/limits.ts";
import { Banner } from "../kit/banner.tsx";
import { Button } from "../kit/button.tsx";
import { PasswordInput } from "../kit/password-input.tsx";
import { errorMessage } from "../state/error-message.ts";
import { useText } from "../texts/index.ts";
import { BackupDialog } from "./backup-dialog.tsx";

interface CredentialPasswordProps {
  /**
   * "set" asks for a new credential password, which protects this backup and all later ones. "replace" does so when the
   * old one is forgotten.
   */
  mode: "export" | "import" | "set" | "replace";
  /** Closes the dialog when the password is right. Its failure is shown in the dialog. */
  onSubmit(password: string): Promise<void>;
  /**
   * The skip button is there only when this is given; the same goes for onForgotten and its
   * button.
   */
  onSkip?(): void;
  onForgotten?(): void;
  onClose(): void;
}

/**
 * Setting and replacing share a title; the hints tell them apart.
 */
const TITLES = {
  export: "backupRestore.credentialPasswordTitleExport",
  import: "backupRestore.credentialPasswordTitleImport",
  set: "backupRestore.credentialPasswordTitleSet",
  replace: "backupRestore.credentialPasswordTitleSet",
} as const;

const HINTS = {
  export: "backupRestore.credentialPasswordHint",
  import: "backupRestore.credentialPasswordHint",
  set: "backupRestore.credentialPasswordSetHint",
  replace: "credentialVault.replaceHint",
} as const;

export function BackupCredentialPasswordDialog({
  mode,
  onSubmit,
  onSkip,
  onForgotten,
  onClose,
}: CredentialPasswordProps) {
  const t = useText();
  const isNew = mode === "set" || mode === "replace";
  const [password, setPassword] = useState("");
  const [repeated, setRepeated] = useState("");
  // Both inputs share this, so they are shown or hidden together.
  const [isVisible, setVisible] = useState(false);
  const [error, setError] = useState("");
  const [isBusy, setBusy] = useState(false);

  const submit = async (event: FormEvent) => {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    // Compared before the dialog turns busy, so a mismatch can be corrected at once and the caller
    // is not asked.
    if (isNew && repeated !== password) return setError(t("settingsExt.passwordMismatch"));
    // Takes away the message of the last try, which would otherwise stand there during the new
    // one.
    setError("");
    setBusy(true);
    try {
      await onSubmit(password);
    } catch (failure) {
      setError(errorMessage(failure));
    }
    // Runs after success and failure alike, so that a failed try can be repeated.
    setBusy(false);
  };

  // The OK button stays disabled below the minimum length in each mode, for old passwords as well
  // as new ones.
  return (
    <BackupDialog
      className="backup-dialog"
      modalLayer="backup-credential-password"
      title={t(TITLES[mode])}
      isBusy={isBusy}
      onClose={onClose}
      formProps={{ onSubmit: submit }}
      actions={
        <>
          {onSkip && (
            <Button variant="secondary" disabled={isBusy} onClick={onSkip}>
              {t("backupRestore.importCredentialsSkip")}
            </Button>
          )}
          <Button
            type="submit"
            variant="primary"
            loading={isBusy}
            disabled={password.length < MIN_VAULT_PASSWORD_LENGTH}
          >
            {t("confirm.ok")}
          </Button>
        </>
      }
    >
      <p>{t(HINTS[mode])}</p>
      <PasswordInput
        data-dialog-initial-focus
        isVisible={isVisible}
        onVisibilityChange={setVisible}
        tabSkipsEye={isNew}
        aria-label={t("settingsExt.recoveryPassword")}
        placeholder={t("backupRestore.credentialPasswordPlaceholder")}
        invalid={Boolean(error)}
        value={password}
        onChange={(event) => setPassword(event.target.value)}
      />
      {isNew && (
        <PasswordInput
          isVisible={isVisible}
          onVisibilityChange={setVisible}
          aria-label={t("settingsExt.confirmPassword")}
          placeholder={t("settingsExt.confirmPassword")}
          invalid={Boolean(error)}
          value={repeated}
          onChange={(event) => setRepeated(event.target.value)}
        />
      )}
      {onForgotten && (
        <Button size="compact" disabled={isBusy} onClick={onForgotten}>
          {t("credentialVault.forgotten")}
        </Button>
      )}
      {error && <Banner tone="error">{error}</Banner>}
    </BackupDialog>
  );
}
