/*
 * Shows the port forwards of the connection in the editor as a list of rows and writes each edit
 * back into the shared form state. The section reads `config.tunnels` and appends new entries,
 * while a row changes or removes its own entry by id. Nothing is stored here: an edit goes through
 * `change` of the editor store and comes back as props on the next render. Control ids begin with
 * the tunnel's id prefix, which ties a row to its problems and to the number texts typed into it.
 */
import { Plus } from "lucide-react";
import type { TunnelConfig } from "../../../bridge/records/connections.ts";
import { Button } from "../../kit/button.tsx";
import { Field, PropertyGrid } from "../../kit/field.tsx";
import { Select } from "../../kit/select/select.tsx";
import { Switch } from "../../kit/switch.tsx";
import { generateId } from "../../state/generate-id.ts";
import { useText } from "../../texts/index.ts";
import { PORT_RANGE } from "./draft.ts";
import { useEditor } from "./editor-store.ts";
import { NumberField, TextField } from "./fields.tsx";
import { ListItem } from "./form-parts.tsx";

/** The forwards that a session of the connection can carry. */
export function TunnelsSection() {
  const t = useText();
  const { config, change } = useEditor();
  // A record without tunnels counts as an empty list, so the length test and the loop below need
  // no case for it.
  const tunnels = config.tunnels ?? [];
  // Fills in every field the checks look at, so a fresh row has valid hosts and ports before
  // anything is typed.
  const add = () => {
    const tunnel: TunnelConfig = {
      id: generateId(),
      name: t("connectionDialog.newTunnel"),
      type: "local",
      localHost: "127.0.0.1",
      localPort: 1080,
      remoteHost: "localhost",
      remotePort: 22,
      autoStart: true,
      active: false,
    };
    // A new array with the tunnel at its end: the rows above keep their numbers.
    change({ tunnels: [...tunnels, tunnel] });
  };
  // Rows are keyed by id because the shown number shifts: when the first of three is removed,
  // number 2 becomes number 1 but stays the same row.
  return (
    <>
      <header className="connection-dialog__list-head">
        <span>{t("connectionDialog.portForwardingRules")}</span>
        <Button variant="secondary" icon={<Plus aria-hidden="true" />} onClick={add}>
          {t("connectionDialog.addPlain")}
        </Button>
      </header>
      {tunnels.length === 0 && <p className="connection-dialog__none">{t("connectionDialog.noTunnelRules")}</p>}
      {tunnels.map((tunnel, place) => (
        <Tunnel key={tunnel.id} tunnel={tunnel} index={place + 1} />
      ))}
    </>
  );
}

/**
 * One row of the list. `index` only serves the title; edits and lookups go by `tunnel.id`.
 */
function Tunnel({ tunnel, index }: { tunnel: TunnelConfig; index: number }) {
  const t = useText();
  const { problems, change, dropDrafts } = useEditor();
  // Must match the field ids that `checkTunnels` builds, such as "tunnel-t-local-port" for the id
  // "t". The closing hyphen keeps the id "1" from also matching the fields of "12".
  const idPrefix = `tunnel-${tunnel.id}-`;
  // The row shows one problem at a time, and any change may be what solves it.
  const changeTunnel = (changes: Partial<TunnelConfig>) =>
    change(
      ({ tunnels }) => ({
        tunnels: tunnels?.map((other) => (other.id === tunnel.id ? { ...other, ...changes } : other)),
      }),
      idPrefix,
    );
  const remove = () => {
    // Number texts are held by field id apart from the tunnel, so removing the tunnel alone would
    // not take them along.
    dropDrafts(idPrefix);
    change(({ tunnels }) => ({ tunnels: tunnels?.filter(({ id }) => id !== tunnel.id) }), idPrefix);
  };
  // The first reported field of this row, or undefined when there is none. For "tunnel-t-name" the
  // row is described by the element "tunnel-t-name-error".
  const problem = Object.keys(problems).find((fieldId) => fieldId.startsWith(idPrefix));
  // A dynamic forward only hides the remote fields. Their values stay in the record, so switching
  // back to local or remote shows them again.
  return (
    <ListItem
      title={t("connectionDialog.tunnelNumber", { index })}
      describedBy={problem && `${problem}-error`}
      onDelete={remove}
    >
      <PropertyGrid aligned>
        <TextField
          id={`${idPrefix}name`}
          label={t("connectionDialog.tunnelName")}
          maxLength={256}
          value={tunnel.name}
          onChange={(name) => changeTunnel({ name })}
        />
        <Field label={t("connectionDialog.tunnelType")} htmlFor={`${idPrefix}type`}>
          <Select
            id={`${idPrefix}type`}
            value={tunnel.type}
            options={[
              { value: "local", label: t("connectionDialog.localForward") },
              { value: "remote", label: t("connectionDialog.remoteForward") },
              { value: "dynamic", label: t("connectionDialog.dynamicSocks5") },
            ]}
            onChange={(type) => changeTunnel({ type })}
          />
        </Field>
        <TextField
          id={`${idPrefix}local-host`}
          label={t("connectionDialog.localHost")}
          maxLength={253}
          placeholder="127.0.0.1"
          value={tunnel.localHost ?? ""}
          onChange={(localHost) => changeTunnel({ localHost })}
        />
        <NumberField
          id={`${idPrefix}local-port`}
          label={t("connectionDialog.localPort")}
          placeholder="1080"
          value={tunnel.localPort}
          range={PORT_RANGE}
          onCommit={(localPort) => changeTunnel({ localPort })}
        />
        {tunnel.type !== "dynamic" && (
          <>
            <TextField
              id={`${idPrefix}remote-host`}
              label={t("connectionDialog.remoteHost")}
              maxLength={253}
              placeholder="localhost"
              value={tunnel.remoteHost ?? ""}
              onChange={(remoteHost) => changeTunnel({ remoteHost })}
            />
            <NumberField
              id={`${idPrefix}remote-port`}
              label={t("connectionDialog.remotePort")}
              placeholder="22"
              value={tunnel.remotePort}
              range={PORT_RANGE}
              onCommit={(remotePort) => changeTunnel({ remotePort })}
            />
          </>
        )}
        <Switch
          label={t("connectionDialog.autoStartOnConnect")}
          checked={tunnel.autoStart}
          onChange={(autoStart) => changeTunnel({ autoStart })}
        />
      </PropertyGrid>
    </ListItem>
  );
}
