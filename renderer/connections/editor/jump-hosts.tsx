/*
 * Edits the jump hosts of the connection draft: a switch creates or discards the whole list, a
 * button appends a host, and each host has its own fields. No separate flag says whether the
 * feature is on; a list with at least one host does. Control ids begin with "jump-" and the host's
 * id, so that drafts can be dropped for one host or for all of them by prefix.
 */
import { Plus } from "lucide-react";
import type { JumpHostConfig } from "../../../bridge/records/connections.ts";
import { Button } from "../../kit/button.tsx";
import { PropertyGrid } from "../../kit/field.tsx";
import { Switch } from "../../kit/switch.tsx";
import { generateId } from "../../state/generate-id.ts";
import { useText } from "../../texts/index.ts";
import { findStoredJump } from "./connection-secrets.ts";
import { PORT_RANGE } from "./draft.ts";
import { useEditor } from "./editor-store.ts";
import { NumberField, TextField } from "./fields.tsx";
import { Feature, ListItem } from "./form-parts.tsx";
import { LoginFields } from "./login-fields.tsx";

/**
 * The id serves as the React key, as part of the control ids and for finding the host's stored
 * record, so it must differ between hosts.
 */
const newJumpHost = (): JumpHostConfig => ({
  id: generateId(),
  host: "",
  port: 22,
  username: "",
  authMethod: "password",
});

/** The servers on the way to the connection's own, in the order in which they are passed. */
export function JumpHosts() {
  const t = useText();
  const { config, change, dropDrafts } = useEditor();
  const jumps = config.proxyJump ?? [];
  // Turning off discards every host, and turning on starts with a single blank one, since an empty
  // list would count as off.
  const turn = (isOn: boolean) => {
    dropDrafts("jump-");
    change({ proxyJump: isOn ? [newJumpHost()] : undefined }, "jump-");
  };
  return (
    <Feature
      id="connection-proxyjump-toggle"
      label={t("connectionDialog.proxyJump")}
      tooltip={t("connectionDialog.proxyJumpHint")}
      isOn={jumps.length > 0}
      onChange={turn}
    >
      {jumps.map((jump, place) => (
        <JumpHost key={jump.id} jump={jump} index={place + 1} isOnlyOne={jumps.length === 1} />
      ))}
      <Button
        variant="secondary"
        icon={<Plus aria-hidden="true" />}
        onClick={() => change(({ proxyJump = [] }) => ({ proxyJump: [...proxyJump, newJumpHost()] }))}
      >
        {t("connectionDialog.addJumpHost")}
      </Button>
    </Feature>
  );
}

function JumpHost({ jump, index, isOnlyOne }: { jump: JumpHostConfig; index: number; isOnlyOne: boolean }) {
  const t = useText();
  const { stored, change, dropDrafts } = useEditor();
  const idPrefix = `jump-${jump.id}`;
  // Finds the host by id in the config as it is when the change is applied, so several changes in
  // a row don't overwrite each other. If the host is gone by then, the list keeps its content.
  const changeJump = (changes: Partial<JumpHostConfig>, ...touched: string[]) =>
    change(
      ({ proxyJump }) => ({
        proxyJump: proxyJump?.map((other) => (other.id === jump.id ? { ...other, ...changes } : other)),
      }),
      ...touched,
    );
  // The closing hyphen keeps other hosts out: "jump-1-" doesn't match "jump-12-port", while
  // "jump-1" would. The last host has no delete button; it goes by the switch.
  const remove = () => {
    dropDrafts(`${idPrefix}-`);
    change(({ proxyJump }) => ({ proxyJump: proxyJump?.filter(({ id }) => id !== jump.id) }), `${idPrefix}-`);
  };
  // Off is stored as undefined, not false. Turning the agent on names the password and the key as
  // touched, although their values stay as they are.
  const turnAgent = (isOn: boolean) => {
    const touched = isOn ? [`${idPrefix}-password`, `${idPrefix}-private-key`] : [];
    changeJump({ useAgent: isOn || undefined }, ...touched);
  };
  return (
    <ListItem
      title={t("connectionDialog.jumpHostNumber", { index })}
      actions={
        <Switch
          label="Agent"
          tooltip={t("connectionDialog.jumpUseAgent")}
          checked={jump.useAgent ?? false}
          onChange={turnAgent}
        />
      }
      onDelete={isOnlyOne ? undefined : remove}
    >
      <PropertyGrid aligned>
        <TextField
          id={`${idPrefix}-host`}
          label={t("connectionDialog.hostAddress")}
          maxLength={253}
          placeholder="bastion.example.com"
          value={jump.host}
          onChange={(host) => changeJump({ host }, `${idPrefix}-host`)}
        />
        <NumberField
          id={`${idPrefix}-port`}
          label={t("connectionDialog.port")}
          value={jump.port}
          range={PORT_RANGE}
          onCommit={(port) => changeJump({ port })}
        />
        <LoginFields
          section="advanced"
          idPrefix={idPrefix}
          login={jump}
          stored={findStoredJump(stored, jump.id)}
          onChange={changeJump}
        />
      </PropertyGrid>
    </ListItem>
  );
}
