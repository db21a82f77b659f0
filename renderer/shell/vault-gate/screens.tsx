/*
 * Draws the dialogs that stand in for the workbench while the vault is closed or its state is
 * unknown. They take the object of useVault, show its status and error, and call its operations
 * from their buttons and forms. An operation that succeeds changes the status, and the gate then
 * picks another screen or the workbench. Typed passwords and the step before a reset are state of
 * the screen itself, so they are gone once the gate replaces it.
 */
import { KeyRound } from "lucide-react";
import { type FormEvent, type ReactNode, useState } from "react";
import { Button, type ButtonProps } from "../../kit/button.tsx";
import { DialogShell } from "../../kit/dialog/dialog-shell.tsx";
import { Field } from "../../kit/field.tsx";
import { TextInput } from "../../kit/text-input.tsx";
import { useText } from "../../texts/index.ts";
import type { Vault } from "./use-vault.ts";
import "./vault-gate.css";

interface ScreenProps {
  vault: Vault;
}

interface FrameProps {
  title: ReactNode;
  /**
   * An empty string means no error, and no alert is drawn for it.
   */
  error?: string;
  footer: ReactNode;
  /**
   * Left out by screens without a password; submitting their form then does nothing.
   */
  onSubmit?(): void;
  children: ReactNode;
}

/** A dialog that cannot be closed: there is no way past the gate but its buttons. */
function Frame({ title, error, footer, onSubmit, children }: FrameProps) {
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    onSubmit?.();
  };
  // The title's id is fixed, so only one Frame may be in the page at a time. The gate returns a
  // single screen.
  return (
    <DialogShell
      className="vault-gate"
      overlayClassName="vault-gate-overlay"
      title={title}
      titleId="vault-gate-title"
      showClose={false}
      onClose={() => {}}
      footer={footer}
      formProps={{ onSubmit: submit }}
    >
      {children}
      {error && (
        <p className="vault-gate__error" role="alert">
          {error}
        </p>
      )}
    </DialogShell>
  );
}

/** The vault's state cannot even be read. */
export function StatusFailure({ vault }: ScreenProps) {
  const t = useText();
  // A key ring that failed to open leads here too, because useVault then drops the status. Retry
  // clears the error before it reads, and with neither status nor error the gate draws nothing
  // until the read has ended.
  return (
    <Frame
      title={t("credentialVault.readStatusFailed")}
      footer={
        <Button variant="secondary" autoFocus onClick={vault.read}>
          {t("credentialVault.retry")}
        </Button>
      }
    >
      <p>{vault.error}</p>
    </Frame>
  );
}

const WithKey = ({ children }: { children: string }) => (
  <>
    <KeyRound aria-hidden="true" />
    {children}
  </>
);

/** What keeps the vault closed: often only the key ring, which the user can unlock. */
function LockTitle({ vault }: ScreenProps) {
  const t = useText();
  return (
    <WithKey>
      {t(vault.status?.keyRing === "open" ? "credentialVault.unlockTitle" : "credentialVault.keyRingTitle")}
    </WithKey>
  );
}

function KeyRingHint({ vault }: ScreenProps) {
  const t = useText();
  // The paragraph stays in place when "asking" turns into "locked", so its status role can
  // announce the new text.
  const isAsking = vault.status?.keyRing === "asking";
  return <p role="status">{t(isAsking ? "credentialVault.keyRingAsking" : "credentialVault.keyRingLocked")}</p>;
}

/**
 * The click only sets keyRing to "asking" in the status; an effect in useVault then calls the
 * system. That call does not go through run and leaves isBusy alone, which is why the spinner
 * follows keyRing instead.
 */
function OpenKeyRing({ vault, ...look }: ScreenProps & Pick<ButtonProps, "variant" | "className" | "autoFocus">) {
  const t = useText();
  return (
    <Button {...look} loading={vault.status?.keyRing === "asking"} disabled={vault.isBusy} onClick={vault.openKeyRing}>
      {t("credentialVault.openKeyRing")}
    </Button>
  );
}

interface PasswordFieldProps {
  id: string;
  label: string;
  value: string;
  onChange(password: string): void;
  placeholder?: string;
  autoFocus?: boolean;
  /**
   * Tells password managers to offer a new password instead of filling in a saved one.
   */
  isNew?: boolean;
  invalid?: boolean;
}

function PasswordField({ id, label, value, onChange, placeholder, autoFocus, isNew, invalid }: PasswordFieldProps) {
  return (
    <Field label={label} htmlFor={id} layout="stacked">
      <TextInput
        id={id}
        type="password"
        density="comfortable"
        autoFocus={autoFocus}
        autoComplete={isNew ? "new-password" : "current-password"}
        placeholder={placeholder}
        value={value}
        invalid={invalid}
        aria-invalid={invalid}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  );
}

/** The vault opens with the recovery password on any computer. */
export function Unlocking({ vault }: ScreenProps) {
  const t = useText();
  // Kept here and not in the field, which is mounted anew when the key ring starts or stops
  // asking. What was typed survives that, and a refused attempt too.
  const [password, setPassword] = useState("");
  // "asking" counts as closed as well: the hint and the spinning key ring button are shown, yet
  // the form can still be submitted, because asking does not make the vault busy. With "locked"
  // the button can be pressed, and with "open" both are left out.
  const isKeyRingClosed = vault.status?.keyRing !== "open";
  const isKeyRingAsking = vault.status?.keyRing === "asking";
  return (
    <Frame
      title={<LockTitle vault={vault} />}
      error={vault.error}
      onSubmit={() => vault.unlock(password)}
      footer={
        <>
          {isKeyRingClosed && <OpenKeyRing vault={vault} variant="secondary" className="is-start" />}
          <Button variant="primary" type="submit" disabled={vault.isBusy}>
            {t(vault.isBusy ? "credentialVault.processing" : "credentialVault.unlock")}
          </Button>
        </>
      }
    >
      {isKeyRingClosed && <KeyRingHint vault={vault} />}
      <PasswordField
        // Takes the focus only once the system no longer asks for another password.
        key={`${isKeyRingAsking}`}
        autoFocus={!isKeyRingAsking}
        id="vault-recovery-password"
        label={t("credentialVault.recoveryPassword")}
        placeholder={t("credentialVault.recoveryPlaceholder")}
        value={password}
        invalid={vault.error !== ""}
        onChange={setPassword}
      />
      <p className="vault-gate__forgotten">{t("credentialVault.passwordForgotten")}</p>
      <p className="vault-gate__forgotten">{t("credentialVault.passwordLost")}</p>
    </Frame>
  );
}

/** Only this computer's key opens the vault. If that is lost for good, a reset is the last resort. */
export function LockedWithoutPassword({ vault }: ScreenProps) {
  const t = useText();
  // The first press on reset only sets this; vault.reset is called from the second question alone.
  const [isConfirming, setIsConfirming] = useState(false);
  const keyRing = vault.status?.keyRing;
  // The question goes before the key ring. With "locked", pressing reset skips this branch and
  // shows the question below, and cancelling it leads back here. While the system is asking, no
  // reset is offered.
  if (keyRing !== "open" && !isConfirming) {
    return (
      <Frame
        title={<LockTitle vault={vault} />}
        error={vault.error}
        footer={
          <>
            {keyRing === "locked" && (
              <Button className="is-start" onClick={() => setIsConfirming(true)}>
                {t("credentialVault.resetVault")}
              </Button>
            )}
            <OpenKeyRing vault={vault} variant="primary" autoFocus />
          </>
        }
      >
        <KeyRingHint vault={vault} />
      </Frame>
    );
  }
  // Reached with an open key ring that still did not open the vault, or for the question before a
  // reset. A reset that fails leaves isConfirming set, so its error appears beside the same
  // question.
  return (
    <Frame
      title={<WithKey>{t("credentialVault.unlockTitle")}</WithKey>}
      error={vault.error}
      footer={
        isConfirming ? (
          <>
            <Button variant="secondary" disabled={vault.isBusy} onClick={() => setIsConfirming(false)}>
              {t("confirm.cancel")}
            </Button>
            <Button variant="danger" loading={vault.isBusy} onClick={vault.reset}>
              {t("credentialVault.confirmClear")}
            </Button>
          </>
        ) : (
          <>
            <Button variant="danger" className="is-start" disabled={vault.isBusy} onClick={() => setIsConfirming(true)}>
              {t("credentialVault.resetVault")}
            </Button>
            <Button variant="secondary" loading={vault.isBusy} autoFocus onClick={vault.read}>
              {t("credentialVault.retry")}
            </Button>
          </>
        )
      }
    >
      <p>{t("credentialVault.recoveryHint")}</p>
    </Frame>
  );
}

/** The first start on a system that can keep no key for us. */
export function CredentialPasswordSetup({ vault }: ScreenProps) {
  const t = useText();
  const [password, setPassword] = useState("");
  // Compared only on submit, by vault.setup, so no error appears while the user is still typing.
  const [repeated, setRepeated] = useState("");
  // Retry goes by way of the key ring. Its "asking" state makes the gate show
  // LockedWithoutPassword meanwhile, so both typed passwords are lost. If the vault is still not
  // configured after that, useVault reads again and tries the automatic setup once more.
  return (
    <Frame
      title={<WithKey>{t("credentialVault.setupTitle")}</WithKey>}
      error={vault.error}
      onSubmit={() => vault.setup(password, repeated)}
      footer={
        <>
          <Button className="is-start" disabled={vault.isBusy} onClick={vault.openKeyRing}>
            {t("credentialVault.retry")}
          </Button>
          <Button variant="primary" type="submit" loading={vault.isBusy}>
            {t("credentialVault.setup")}
          </Button>
        </>
      }
    >
      <p>{t("credentialVault.setupHint")}</p>
      <PasswordField
        id="vault-new-password"
        label={t("credentialVault.recoveryPassword")}
        autoFocus
        isNew
        value={password}
        onChange={setPassword}
      />
      <PasswordField
        id="vault-repeated-password"
        label={t("credentialVault.repeatPassword")}
        isNew
        value={repeated}
        onChange={setRepeated}
      />
    </Frame>
  );
}
