import type { ProxyConfig } from "../../../bridge/records/connections.ts";
import { Field, FormSection, PropertyGrid } from "../../kit/field.tsx";
import { Select } from "../../kit/select/select.tsx";
import { Switch } from "../../kit/switch.tsx";
import { useAppStore } from "../../state/app-store.ts";
import { useText } from "../../texts/index.ts";
import { CONNECT_TIMEOUT_RANGE, KEEP_ALIVE_RANGE, PORT_RANGE } from "./draft.ts";
import { useEditor } from "./editor-store.ts";
import { NumberField, SecretField, TextField } from "./fields.tsx";
import { Feature } from "./form-parts.tsx";
import { JumpHosts } from "./jump-hosts.tsx";

const ENCODINGS = [
  { value: "utf8", label: "UTF-8" },
  { value: "gbk", label: "GBK" },
  { value: "gb2312", label: "GB2312" },
  { value: "latin1", label: "Latin-1" },
];
const TERMINAL_TYPES = ["xterm-256color", "xterm", "vt100", "linux"].map((value) => ({ value, label: value }));

/** What few SSH connections need. */
export function AdvancedSection() {
  return (
    <>
      <Options />
      <Socks5Proxy />
      <Agent />
      <JumpHosts />
      <SessionLog />
    </>
  );
}

function Options() {
  const t = useText();
  const { config, change } = useEditor();
  const compression = useAppStore((state) => state.settings?.ssh.compression);
  return (
    <FormSection>
      <PropertyGrid>
        <Field label={t("connectionDialog.charset")} htmlFor="connection-encoding" layout="stacked">
          <Select
            id="connection-encoding"
            value={config.encoding ?? "utf8"}
            options={ENCODINGS}
            onChange={(encoding) => change({ encoding })}
          />
        </Field>
        <Field label={t("connectionDialog.terminalType")} htmlFor="connection-term-type" layout="stacked">
          <Select
            id="connection-term-type"
            value={config.termType ?? "xterm-256color"}
            options={TERMINAL_TYPES}
            onChange={(termType) => change({ termType })}
          />
        </Field>
        <NumberField
          id="connection-keep-alive"
          label={t("connectionDialog.heartbeatInterval")}
          layout="stacked"
          value={config.keepAliveInterval}
          range={KEEP_ALIVE_RANGE}
          onCommit={(keepAliveInterval) => change({ keepAliveInterval })}
        />
        <NumberField
          id="connection-timeout"
          label={t("connectionDialog.connectionTimeout")}
          layout="stacked"
          value={config.connectTimeout}
          range={CONNECT_TIMEOUT_RANGE}
          step={1000}
          onCommit={(connectTimeout) => change({ connectTimeout })}
        />
        <Switch
          label={t("connectionDialog.autoReconnect")}
          checked={config.autoReconnect ?? false}
          onChange={(autoReconnect) => change({ autoReconnect })}
        />
        <Switch
          label={t("connectionDialog.compression")}
          checked={config.compression ?? compression ?? true}
          onChange={(isOn) => change({ compression: isOn })}
        />
      </PropertyGrid>
    </FormSection>
  );
}

function Socks5Proxy() {
  const t = useText();
  const { config, stored, change, dropDrafts } = useEditor();
  const proxy = config.proxy?.type === "socks5" ? config.proxy : undefined;
  const changeProxy = (changes: Partial<ProxyConfig>, touched: string) =>
    change(({ proxy: current }) => ({ proxy: current && { ...current, ...changes } }), touched);
  const turn = (isOn: boolean) => {
    dropDrafts("connection-proxy-");
    change({ proxy: isOn ? { type: "socks5", host: "", port: 1080 } : undefined }, "connection-proxy-");
  };
  const hasStoredPassword = stored?.proxy?.type === "socks5" && stored.proxy.password;
  return (
    <Feature
      id="connection-proxy-toggle"
      label={t("connectionDialog.socks5Proxy")}
      isOn={proxy !== undefined}
      onChange={turn}
    >
      {proxy && (
        <PropertyGrid>
          <TextField
            id="connection-proxy-host"
            label={t("connectionDialog.proxyAddress")}
            layout="stacked"
            maxLength={253}
            placeholder="127.0.0.1"
            value={proxy.host}
            onChange={(host) => changeProxy({ host }, "connection-proxy-host")}
          />
          <NumberField
            id="connection-proxy-port"
            label={t("connectionDialog.port")}
            layout="stacked"
            placeholder="1080"
            value={proxy.port}
            range={PORT_RANGE}
            onCommit={(port) => changeProxy({ port }, "connection-proxy-port")}
          />
          <TextField
            id="connection-proxy-username"
            label={t("connectionDialog.username")}
            layout="stacked"
            maxLength={256}
            value={proxy.username ?? ""}
            onChange={(username) => changeProxy({ username: username || undefined }, "connection-proxy-username")}
          />
          <SecretField
            id="connection-proxy-password"
            label={t("connectionDialog.password")}
            layout="stacked"
            value={proxy.password}
            placeholder={hasStoredPassword ? t("connectionDialog.savedSecretPlaceholder") : undefined}
            onChange={(password) => changeProxy({ password: password || undefined }, "connection-proxy-password")}
          />
        </PropertyGrid>
      )}
    </Feature>
  );
}

function Agent() {
  const t = useText();
  const { config, change } = useEditor();
  return (
    <Feature
      id="connection-agent-toggle"
      label="SSH Agent"
      tooltip={t("connectionDialog.useSshAgent")}
      isOn={config.useAgent ?? false}
      onChange={(isOn) => change(isOn ? { useAgent: true } : { useAgent: undefined, agentForward: undefined })}
    >
      <Switch
        label={t("connectionDialog.agentForward")}
        checked={config.agentForward ?? false}
        onChange={(isOn) => change({ agentForward: isOn || undefined })}
      />
    </Feature>
  );
}

function SessionLog() {
  const t = useText();
  const { config, change } = useEditor();
  return (
    <Feature
      id="connection-sessionlog-toggle"
      label={t("connectionDialog.sessionLog")}
      tooltip={t("connectionDialog.sessionLogHint")}
      isOn={config.logSession ?? false}
      onChange={(isOn) => change({ logSession: isOn || undefined })}
    />
  );
}
