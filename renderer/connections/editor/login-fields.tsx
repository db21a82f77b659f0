/*
 * Shows the fields of one login and hands each edit to the caller as a partial record, mostly with
 * the ids of the controls it touches. The caller owns the login and merges the changes. The method
 * decides which secrets are shown: a key with its passphrase for "publickey", otherwise a
 * password. The stored login is consulted only for whether it has a secret, which changes a
 * placeholder.
 */
import type { JumpHostConfig } from "../../../bridge/records/connections.ts";
import { Button } from "../../kit/button.tsx";
import { Field } from "../../kit/field.tsx";
import { Select } from "../../kit/select/select.tsx";
import { TextAreaInput } from "../../kit/text-input.tsx";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { useText } from "../../texts/index.ts";
import { useEditor } from "./editor-store.ts";
import { SecretField, selectAllOnFocus, TextField, useProblem } from "./fields.tsx";
import { selectPrivateKeyText } from "./key-file.ts";
import type { EditorSection } from "./validate-connection.ts";

type Login = Pick<JumpHostConfig, "username" | "authMethod" | "password" | "privateKey" | "passphrase">;

interface LoginFieldsProps {
  /**
   * Reported along with a key file that can't be used; "basic" also gets the more explicit wording
   * in hints and notices.
   */
  section: EditorSection;
  /** Begins the ids of the controls. */
  idPrefix: string;
  login: Login;
  /** The record that the login was made from, with its secrets in stored form. */
  stored: Login | undefined;
  /** A remote desktop knows passwords only. */
  isRdp?: boolean;
  /**
   * The touched values are ids of controls, prefix included.
   */
  onChange(changes: Partial<Login>, ...touched: string[]): void;
}

/** Who logs in, and by what: the same for a connection and for each of its jump hosts. */
export function LoginFields({ section, idPrefix, login, stored, isRdp = false, onChange }: LoginFieldsProps) {
  const t = useText();
  // For the prefix "jump-7" this makes "jump-7-password". The jump hosts build the same ids by
  // hand when the agent is turned on, so the names must stay in step.
  const field = (name: string) => `${idPrefix}-${name}`;
  // A saved secret isn't filled in, so its field looks empty; the placeholder tells the user that
  // there is one. A new login has no stored record and gets the ordinary text.
  const placeholder = (secret: keyof Login, otherwise: string) =>
    stored?.[secret] ? t("connectionDialog.savedSecretPlaceholder") : otherwise;
  const keyPasswordName = section === "basic" ? t("connectionDialog.keyPassword") : "";
  const passphraseHint = keyPasswordName + t("connectionDialog.keyPasswordHint");

  // What was typed for another way of logging in must not be saved with this one.
  const changeMethod = (authMethod: Login["authMethod"]) =>
    onChange(
      authMethod === "publickey" ? { authMethod, password: "" } : { authMethod, privateKey: "", passphrase: "" },
      field("password"),
      field("private-key"),
    );

  // For a remote desktop the password is shown even if the record still says "publickey". The
  // secrets of one login share the prefix as their visibility key, so revealing the passphrase
  // doesn't reveal the password of another host.
  return (
    <>
      <TextField
        id={field("username")}
        label={t("connectionDialog.username")}
        maxLength={256}
        value={login.username}
        onChange={(username) => onChange({ username }, field("username"))}
      />
      {!isRdp && (
        <Field label={t("connectionDialog.authMethod")} htmlFor={field("auth")}>
          <Select
            id={field("auth")}
            value={login.authMethod}
            options={[
              { value: "password", label: t("connectionDialog.password") },
              { value: "publickey", label: t("connectionDialog.privateKey") },
              { value: "keyboard-interactive", label: t("connectionDialog.keyboardInteractiveShort") },
            ]}
            onChange={changeMethod}
          />
        </Field>
      )}
      {isRdp || login.authMethod !== "publickey" ? (
        <SecretField
          id={field("password")}
          label={t("connectionDialog.password")}
          span={2}
          value={login.password}
          placeholder={placeholder("password", t(`connectionDialog.${isRdp ? "rdpPassword" : "inputPassword"}`))}
          visibilityKey={idPrefix}
          onChange={(password) => onChange({ password }, field("password"))}
        />
      ) : (
        <>
          <PrivateKeyField
            id={field("private-key")}
            section={section}
            value={login.privateKey}
            placeholder={placeholder("privateKey", t("connectionDialog.pastePrivateKey"))}
            onChange={(privateKey) => onChange({ privateKey }, field("private-key"))}
          />
          <SecretField
            id={field("passphrase")}
            label={t("connectionDialog.keyPassword")}
            span={2}
            value={login.passphrase}
            // A saved passphrase is that of the saved key.
            placeholder={login.privateKey ? passphraseHint : placeholder("passphrase", passphraseHint)}
            visibilityKey={idPrefix}
            onChange={(passphrase) => onChange({ passphrase })}
          />
        </>
      )}
    </>
  );
}

interface PrivateKeyFieldProps {
  id: string;
  section: EditorSection;
  value: string | undefined;
  placeholder: string;
  onChange(key: string): void;
}

/**
 * Typed, pasted and chosen keys all leave through the same onChange, so a file replaces the whole
 * text of the field.
 */
function PrivateKeyField({ id, section, value = "", placeholder, onChange }: PrivateKeyFieldProps) {
  const t = useText();
  const { report } = useEditor();
  const { field, control } = useProblem(id);

  const chooseFile = async () => {
    try {
      const key = await selectPrivateKeyText();
      // A cancelled choice gives undefined and an empty file gives "". Either way the key entered
      // so far stays.
      if (key) onChange(key);
    } catch (error) {
      // Errors thrown for a public key or an unsupported format already carry a text for the user;
      // the general one is for errors without a message.
      const message = errorMessage(error) || t("connectionDialog.cannotReadFile");
      // Reported under the control's own id, which is where useProblem above looks it up, so the
      // message appears at this field as well as in the notice.
      report({ section, fieldId: id, message });
      // In the basic section the notice says first what failed; the message at the field does
      // without that.
      const failure = section === "basic" ? `${t("connectionDialog.readPrivateKeyFailed")}: ` : "";
      notify("error", failure + message);
    }
  };

  return (
    <Field label={t("connectionDialog.privateKey")} htmlFor={id} span={2} {...field}>
      <TextAreaInput
        {...control}
        id={id}
        className="connection-dialog__key"
        rows={4}
        maxLength={1_048_576}
        spellCheck={false}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onFocus={selectAllOnFocus}
      />
      <Button variant="secondary" className="connection-dialog__choose-file" onClick={chooseFile}>
        {t("connectionDialog.chooseFile")}
      </Button>
    </Field>
  );
}
