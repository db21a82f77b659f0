import { type KeyboardEvent, useMemo } from "react";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { placeAfterKey } from "../../kit/arrow-keys.ts";
import { Field, PropertyGrid } from "../../kit/field.tsx";
import { joinClasses } from "../../kit/join-classes.ts";
import { NumberInput } from "../../kit/number-input.tsx";
import { Select, type SelectOption } from "../../kit/select/select.tsx";
import { useAppStore } from "../../state/app-store.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { useText } from "../../texts/index.ts";
import { ConnectionIcon } from "../connection-icon.tsx";
import { type ConnectionTreeState, ROOT_CONTAINER, sortContainers } from "../tree/tree-order.ts";
import { usualPort } from "./connection-type.ts";
import { PORT_RANGE } from "./draft.ts";
import { useEditor } from "./editor-store.ts";
import { selectAllOnFocus, TextField, useProblem } from "./fields.tsx";
import { LoginFields } from "./login-fields.tsx";

/** What a connection needs to be made: where to, and who logs in. */
export function BasicSection() {
  const t = useText();
  const { config, stored, change } = useEditor();

  const nameAfterHost = () => {
    const host = config.host.trim();
    if (host && !config.name.trim()) change({ name: host }, "connection-name");
  };

  return (
    <PropertyGrid aligned>
      <TextField
        id="connection-name"
        label={t("connectionDialog.name")}
        maxLength={256}
        placeholder={t("connectionDialog.myServer")}
        value={config.name}
        onChange={(name) => change({ name }, "connection-name")}
      />
      <GroupField />
      <TypeField />
      <TextField
        id="connection-host"
        label={t("connectionDialog.hostAddress")}
        maxLength={253}
        placeholder={t("connectionDialog.hostPlaceholder")}
        value={config.host}
        onChange={(host) => change({ host }, "connection-host")}
        onBlur={nameAfterHost}
        // Enter submits the form from here, without leaving the field.
        onKeyDown={(event) => event.key === "Enter" && nameAfterHost()}
      />
      <PortField />
      <LoginFields
        section="basic"
        idPrefix="connection"
        login={config}
        stored={stored}
        isRdp={config.type === "rdp"}
        onChange={change}
      />
    </PropertyGrid>
  );
}

function GroupField() {
  const t = useText();
  const { config, change } = useEditor();
  const folders = useConnectionStore((state) => state.folders);
  const connections = useConnectionStore((state) => state.connections);
  const options = useMemo(() => folderOptions({ folders, connections }), [folders, connections]);
  return (
    <Field label={t("connectionDialog.group")} htmlFor="connection-group">
      <Select
        id="connection-group"
        value={config.folderId ?? ""}
        options={[{ value: "", label: t("connectionDialog.noGroup") }, ...options]}
        onChange={(folderId) => change({ folderId: folderId || undefined })}
      />
    </Field>
  );
}

/** The folders with their paths, in the order in which the tree shows them. */
function folderOptions(state: ConnectionTreeState): SelectOption[] {
  const containers = sortContainers(state);
  const optionsIn = (container: string, path: string): SelectOption[] => {
    const nodes = containers.get(container) ?? [];
    containers.delete(container); // a damaged file may hold an id twice, one below the other
    return nodes.flatMap(({ kind, value: { id, name } }) =>
      kind === "folder" ? [{ value: id, label: path + name }, ...optionsIn(id, `${path}${name} / `)] : [],
    );
  };
  return optionsIn(ROOT_CONTAINER, "");
}

const TYPES = [
  { type: "ssh", name: "SSH", hint: "connectionDialog.sshTypeHint" },
  { type: "rdp", name: "RDP", hint: "connectionDialog.rdpTypeHint" },
] as const satisfies { type: ConnectionConfig["type"]; name: string; hint: string }[];

function TypeField() {
  const t = useText();
  const { config, changeType } = useEditor();

  const moveByKey = (event: KeyboardEvent<HTMLElement>) => {
    const choices = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="radio"]')];
    const place = placeAfterKey(event.key, choices.indexOf(document.activeElement as HTMLElement), choices.length);
    const next = place === undefined ? undefined : TYPES[place];
    if (place === undefined || !next) return;
    event.preventDefault();
    choices[place]?.focus();
    changeType(next.type);
  };

  return (
    <Field label={t("connectionDialog.connectionType")} span={2} className="connection-dialog__type-field">
      <div
        role="radiogroup"
        aria-label={t("connectionDialog.connectionType")}
        className="connection-dialog__types"
        onKeyDown={moveByKey}
      >
        {TYPES.map(({ type, name, hint }) => {
          const isChosen = type === config.type;
          return (
            // biome-ignore lint/a11y/useSemanticElements: Enter on a radio input would submit the form
            <button
              key={type}
              type="button"
              role="radio"
              aria-checked={isChosen}
              tabIndex={isChosen ? 0 : -1}
              className={joinClasses("connection-dialog__type", isChosen && "is-selected")}
              onClick={() => changeType(type)}
            >
              <ConnectionIcon type={type} />
              <span>
                <strong>{name}</strong>
                <small>{t(hint)}</small>
              </span>
            </button>
          );
        })}
      </div>
    </Field>
  );
}

function PortField() {
  const t = useText();
  const { config, portInput, setPortInput } = useEditor();
  const ssh = useAppStore((state) => state.settings?.ssh);
  const { field, control } = useProblem("connection-port");
  return (
    <Field label={t("connectionDialog.port")} htmlFor="connection-port" {...field}>
      <NumberInput
        {...control}
        id="connection-port"
        min={PORT_RANGE[0]}
        max={PORT_RANGE[1]}
        value={portInput}
        onChange={setPortInput}
        onFocus={selectAllOnFocus}
        onBlur={() => portInput.trim() === "" && setPortInput(String(usualPort(config.type, ssh)))}
      />
    </Field>
  );
}
