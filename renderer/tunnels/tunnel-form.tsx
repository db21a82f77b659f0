/*
 * Draws the form for a new tunnel and reports each edit to its parent, which holds the entries and
 * passes them back in. The form itself keeps only whether a creation is running. Submitting hands
 * over to onCreate, which takes no arguments, so the parent works from the entries it already has.
 */
import { type FormEvent, useEffect, useRef, useState } from "react";
import { Button } from "../kit/button.tsx";
import { Field, FormSection, PropertyGrid } from "../kit/field.tsx";
import { NumberInput } from "../kit/number-input.tsx";
import { Select } from "../kit/select/select.tsx";
import { Switch } from "../kit/switch.tsx";
import { TextInput } from "../kit/text-input.tsx";
import { useText } from "../texts/index.ts";
import { type NewTunnel, PORT_MAX, PORT_MIN, TUNNEL_TYPES } from "./new-tunnel.ts";

interface TunnelFormProps {
  entries: NewTunnel;
  /**
   * Receives the full set of entries, with the one edited value replaced.
   */
  onChange(entries: NewTunnel): void;
  onCancel(): void;
  onCreate(): Promise<void>;
}

export function TunnelForm({ entries, onChange, onCancel, onCreate }: TunnelFormProps) {
  const t = useText();
  const [isCreating, setCreating] = useState(false);
  const form = useRef<HTMLFormElement>(null);
  // The empty dependency list makes this run on mount and not on each keystroke, which would pull
  // the focus back to the first input.
  useEffect(() => {
    form.current?.querySelector("input")?.focus();
    form.current?.scrollIntoView({ block: "nearest" });
  }, []);

  const submit = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    setCreating(true);
    await onCreate();
    setCreating(false);
  };
  // The key serves as text key, element id and entry name at once: "localPort" gives
  // "tunnelManager.localPort", "tunnel-localPort" and entries.localPort. Renaming it in the
  // entries means renaming the text as well.
  const portField = (port: "localPort" | "remotePort", placeholder: string) => (
    <Field label={t(`tunnelManager.${port}`)} htmlFor={`tunnel-${port}`}>
      <NumberInput
        id={`tunnel-${port}`}
        min={PORT_MIN}
        max={PORT_MAX}
        placeholder={placeholder}
        value={entries[port]}
        onChange={(text) => onChange({ ...entries, [port]: text })}
      />
    </Field>
  );

  // A dynamic tunnel shows no remote port. What was typed there stays in the entries, so it is
  // back when the user returns to another type.
  return (
    <form ref={form} className="tunnel-form" onSubmit={submit}>
      <FormSection title={t("tunnelManager.newTunnel")}>
        <PropertyGrid aligned>
          <Field label={t("tunnelManager.name")} htmlFor="tunnel-name">
            <TextInput
              id="tunnel-name"
              autoComplete="off"
              maxLength={256}
              placeholder={t("tunnelManager.namePlaceholder")}
              value={entries.name}
              onChange={(event) => onChange({ ...entries, name: event.target.value })}
            />
          </Field>
          <Field label={t("tunnelManager.type")} htmlFor="tunnel-type">
            <Select
              id="tunnel-type"
              value={entries.type}
              options={(["local", "remote", "dynamic"] as const).map((value) => ({
                value,
                label: t(TUNNEL_TYPES[value].label),
              }))}
              onChange={(type) => onChange({ ...entries, type })}
            />
          </Field>
          {portField("localPort", "1080")}
          {entries.type !== "dynamic" && portField("remotePort", "22")}
        </PropertyGrid>
      </FormSection>
      <footer>
        <Switch
          label={t("tunnelManager.autoStart")}
          checked={entries.autoStart}
          onChange={(autoStart) => onChange({ ...entries, autoStart })}
        />
        <Button variant="secondary" onClick={onCancel}>
          {t("tunnelManager.cancel")}
        </Button>
        <Button type="submit" variant="primary" loading={isCreating}>
          {t("tunnelManager.create")}
        </Button>
      </footer>
    </form>
  );
}
