/*
 * Edits the port, the keep-alive interval and the algorithm lists for SSH in the draft. The
 * algorithm boxes share one record, ssh.algorithms, from which a kind is left out once its box is
 * emptied. Typed text is split into names for the draft, and a list is joined with commas for
 * display. The reset button replaces the record by an empty one, and the boxes follow since they
 * check their text against it.
 */
import { useState } from "react";
import { isSame } from "../../../bridge/json.ts";
import type { SshAlgorithms } from "../../../bridge/records/settings.ts";
import { Button } from "../../kit/button.tsx";
import { FormSection, PropertyGrid } from "../../kit/field.tsx";
import { type PlainTextKey, useText } from "../../texts/index.ts";
import { updateSsh, useDraft } from "../draft-store.ts";
import { NumberSetting, TextSetting } from "../setting-fields.tsx";

export function SshPage() {
  const t = useText();
  const ssh = useDraft((draft) => draft.ssh);
  return (
    <>
      <FormSection>
        <PropertyGrid>
          <NumberSetting
            label={t("settingsExt.sshDefaultPort")}
            layout="stacked"
            value={ssh.defaultPort}
            min={1}
            max={65_535}
            integer
            onValueChange={(defaultPort) => updateSsh({ defaultPort })}
          />
          <NumberSetting
            label={t("settingsExt.sshKeepAlive")}
            layout="stacked"
            description={t("settingsExt.keepAliveZeroHint")}
            unit={t("settingsExt.seconds")}
            value={ssh.keepAliveInterval}
            min={0}
            max={86_400}
            integer
            onValueChange={(keepAliveInterval) => updateSsh({ keepAliveInterval })}
          />
        </PropertyGrid>
      </FormSection>
      <FormSection title={t("settingsExt.sshAlgorithms")} className="settings-stack">
        <AlgorithmList kind="cipher" label="settingsExt.sshCipher" placeholder="settingsEditor.sshCipherPlaceholder" />
        <AlgorithmList kind="kex" label="settingsExt.sshKex" placeholder="settingsEditor.sshListPlaceholder" />
        <AlgorithmList kind="hmac" label="settingsExt.sshHmac" placeholder="settingsEditor.sshListPlaceholder" />
        <Button variant="secondary" size="compact" onClick={() => updateSsh({ algorithms: {} })}>
          {t("settingsExt.sshAlgorithmsReset")}
        </Button>
      </FormSection>
    </>
  );
}

/**
 * Blank names vanish because flatMap flattens the empty array: "aes, ,des," gives aes and des.
 * Empty text gives undefined, which stands for no list.
 */
const listOf = (text: string): string[] | undefined =>
  text ? text.split(",").flatMap((name) => name.trim() || []) : undefined;

function AlgorithmList(props: { kind: keyof SshAlgorithms; label: PlainTextKey; placeholder: PlainTextKey }) {
  const t = useText();
  const algorithms = useDraft((draft) => draft.ssh.algorithms);
  // What remains without this kind is written back when the box is emptied, so the key is gone
  // rather than set to an empty list.
  const { [props.kind]: list, ...others } = algorithms;
  // The text stays as it was typed, commas and blanks included, for as long as it spells the list.
  const [typed, setTyped] = useState("");
  const type = (text: string) => {
    setTyped(text);
    updateSsh({ algorithms: text ? { ...algorithms, [props.kind]: listOf(text) } : others });
  };
  // With "a, " typed the list is just a, so the box keeps the comma and blank; without this check
  // they would vanish during typing.
  return (
    <TextSetting
      label={t(props.label)}
      layout="stacked"
      placeholder={t(props.placeholder)}
      value={isSame(listOf(typed), list) ? typed : (list?.join(",") ?? "")}
      onChange={type}
    />
  );
}
