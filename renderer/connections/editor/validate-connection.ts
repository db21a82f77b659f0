/*
 * Checks a connection draft and turns a valid one into the record to save. Three checks, for the
 * advanced settings, the tunnels and the basics, each return a list of problems with the id of the
 * control concerned. Only when the joined list is empty does `normalize` build the record, and it
 * relies on that. Numbers may exist twice, as a typed text in the draft and as a value in the
 * record; `resolveNumberDraft` settles which counts. Another connection to the same place gives a
 * warning but doesn't prevent saving.
 */
import { getIpFamily } from "../../../bridge/hosts.ts";
import type {
  ConnectionConfig,
  JumpHostConfig,
  ProxyConfig,
  TunnelConfig,
} from "../../../bridge/records/connections.ts";
import { t } from "../../texts/index.ts";
import { findStoredJump } from "./connection-secrets.ts";
import {
  CONNECT_TIMEOUT_RANGE,
  type ConnectionDraft,
  KEEP_ALIVE_RANGE,
  PORT_RANGE,
  parseBoundedInteger,
  type Range,
  resolveNumberDraft,
} from "./draft.ts";
import { DEFAULT_RDP_DISPLAY, getRdpResolutionOption, getWorkAreaSize, MIN_RDP_SIZE } from "./rdp-display.ts";

export type EditorSection = "basic" | "advanced" | "tunnels";

/** Something that the user has to put right before the connection can be saved. */
export interface Problem {
  section: EditorSection;
  /** The id of the control concerned. */
  fieldId: string;
  message: string;
}

export interface ConnectionValidationResult {
  /** All of them. The first is the one to show first: in a section that is easily overlooked, if there is one. */
  problems: Problem[];
  /** Another connection leads to the same place. That is allowed. */
  duplicateWarning?: string;
  /** The record to save; missing while there are problems. */
  normalized?: ConnectionConfig;
}

/** Checks all that the form holds. The stored record only tells which secrets there are already. */
export function validateConnectionConfig(
  draft: ConnectionDraft,
  stored: ConnectionConfig | undefined,
  connections: readonly ConnectionConfig[],
): ConnectionValidationResult {
  // The order decides which problem comes first. With a wrong timeout, a tunnel without a local
  // host and an empty name, the timeout leads and the name comes last.
  const problems = [...checkAdvanced(draft, stored), ...checkTunnels(draft), ...checkBasics(draft, stored)];
  // The draft's own id is left out, or an edited connection would be reported as a duplicate of
  // itself.
  const twin = connections.find((other) => other.id !== draft.config.id && leadsToSamePlace(other, draft));
  return {
    problems,
    duplicateWarning: twin && t("connectionDialog.duplicateConnection", { name: twin.name }),
    normalized: problems.length === 0 ? normalize(draft) : undefined,
  };
}

/**
 * Gives each control at most one problem, because tests on the same field exclude each other.
 * Secrets may be empty in the form if the stored record has them.
 */
function checkBasics({ config, portInput }: ConnectionDraft, stored: ConnectionConfig | undefined): Problem[] {
  const { type, authMethod } = config;
  // Measured without the blanks around it, as it will be saved: a name of blanks alone is missing.
  const name = config.name.trim();
  const found: Problem[] = [];
  const report = (fieldId: string, message: string) => found.push({ section: "basic", fieldId, message });

  if (!name) report("connection-name", t("connectionDialog.validationName"));
  else if (name.length > 256) report("connection-name", t("connectionDialog.validationNameLength"));
  // From missing to malformed to too much: "a b" fails the second test and "web:22" the third. A
  // colon is accepted only in an IPv6 address, so "2001:db8::5" passes.
  if (!config.host.trim()) report("connection-host", t("connectionDialog.validationHost"));
  else if (!isHost(config.host)) report("connection-host", t("connectionDialog.validationHostFormat"));
  else if (isMoreThanHost(config.host)) report("connection-host", t("connectionDialog.validationHostOnly"));
  // The text itself is tested, so "1e3" and "22.0" are refused although `Number` would accept
  // them. The negation is enough, since 0 is no valid port.
  if (!parseBoundedInteger(portInput, PORT_RANGE)) report("connection-port", t("connectionDialog.validationPort"));
  if (!isUsername(config.username)) report("connection-username", t("connectionDialog.validationUsername"));

  // A remote desktop needs a password whatever the record says about an agent or a login method,
  // which may remain from another type.
  if (type === "rdp") {
    if (!config.password && !stored?.password) {
      report("connection-password", t("connectionDialog.validationRdpPassword"));
    }
  } else if (!config.useAgent && authMethod === "publickey") {
    // Each method looks for its own secret: a stored password doesn't help after a change to a key
    // login.
    if (!config.privateKey && !stored?.privateKey) {
      report("connection-private-key", t("connectionDialog.validationPrivateKey"));
    }
  } else if (!config.useAgent && !config.password && !stored?.password) {
    // A key login by agent falls through the branch above to this one, so the agent has to be
    // tested here again.
    report("connection-password", t("connectionDialog.validationPassword"));
  }
  return found;
}

/**
 * Number fields are checked through their typed texts, the proxy and jump hosts through the
 * record.
 */
function checkAdvanced(draft: ConnectionDraft, stored: ConnectionConfig | undefined): Problem[] {
  const { config } = draft;
  const found: Problem[] = [];
  const report = (fieldId: string, message: string) => found.push({ section: "advanced", fieldId, message });
  // Only a typed text can be wrong. With none, the fallback 0 comes back, and `hasWrongNumber`
  // looks for undefined alone.
  const isWrongNumber = (fieldId: string, range: Range) => hasWrongNumber(draft, fieldId, range);

  // Tested for every type, even one that doesn't show the field: a wrong text typed earlier still
  // has to be put right.
  if (isWrongNumber("connection-keep-alive", KEEP_ALIVE_RANGE)) {
    report("connection-keep-alive", t("connectionDialog.validationHeartbeat"));
  }
  if (isWrongNumber("connection-timeout", CONNECT_TIMEOUT_RANGE)) {
    report("connection-timeout", t("connectionDialog.validationTimeout"));
  }
  // Sizes matter only while a custom one is chosen. With another choice a wrong text is ignored
  // here, and `normalize` keeps the number from before.
  if (config.type === "rdp" && getRdpResolutionOption(config.rdp) === "custom") {
    const { width, height } = rdpRanges();
    if (isWrongNumber("rdp-width", width)) report("rdp-width", t("connectionDialog.validationRdpWidth"));
    if (isWrongNumber("rdp-height", height)) report("rdp-height", t("connectionDialog.validationRdpHeight"));
  }
  if (config.proxy?.type === "socks5") checkProxy(config.proxy, stored?.proxy, isWrongNumber, report);
  // The place only numbers the messages, starting at 1. The stored secrets are found through the
  // jump host's id.
  for (const [place, jump] of config.proxyJump?.entries() ?? []) {
    checkJumpHost(jump, place + 1, findStoredJump(stored, jump.id), isWrongNumber, report);
  }
  return found;
}

/**
 * These two let the checks below work without the draft and the list of problems; the caller binds
 * both.
 */
type IsWrongNumber = (fieldId: string, range: Range) => boolean;
type Report = (fieldId: string, message: string) => void;

/**
 * Username and password go together: "u" without a password is reported at the password, a
 * password without a user at the username.
 */
function checkProxy(
  proxy: ProxyConfig,
  stored: ProxyConfig | undefined,
  isWrongNumber: IsWrongNumber,
  report: Report,
): void {
  if (!isHost(proxy.host)) report("connection-proxy-host", t("connectionDialog.validationProxyHost"));
  if (isWrongNumber("connection-proxy-port", PORT_RANGE)) {
    report("connection-proxy-port", t("connectionDialog.validationProxyPort"));
  }
  // Blanks count as no username, in line with `normalize`, which stores undefined for them.
  const hasUsername = Boolean(proxy.username?.trim());
  // A password stored for another type of proxy doesn't count.
  const hasStoredPassword = stored?.type === "socks5" && Boolean(stored.password);
  if (hasUsername && !proxy.password && !hasStoredPassword) {
    report("connection-proxy-password", t("connectionDialog.validationProxyCredentials"));
  } else if (!hasUsername && proxy.password) {
    report("connection-proxy-username", t("connectionDialog.validationProxyCredentials"));
  }
}

/**
 * `stored` is undefined for a jump host that was added in the form, which then has to bring its
 * own secret.
 */
function checkJumpHost(
  jump: JumpHostConfig,
  index: number,
  stored: JumpHostConfig | undefined,
  isWrongNumber: IsWrongNumber,
  report: Report,
): void {
  // Has to give the same ids as the controls, and the port's id is also the key of its typed text.
  const field = (name: string) => `jump-${jump.id}-${name}`;
  if (!isHost(jump.host)) report(field("host"), t("connectionDialog.validationJumpHost", { index }));
  else if (isMoreThanHost(jump.host)) report(field("host"), t("connectionDialog.validationHostOnly"));
  if (!isUsername(jump.username)) report(field("username"), t("connectionDialog.validationJumpUsername", { index }));
  if (isWrongNumber(field("port"), PORT_RANGE))
    report(field("port"), t("connectionDialog.validationJumpPort", { index }));
  // The agent makes a password or key needless, but host, username and port are checked before
  // this.
  if (jump.useAgent) return;
  if (jump.authMethod === "publickey") {
    if (!jump.privateKey && !stored?.privateKey) {
      report(field("private-key"), t("connectionDialog.validationJumpPrivateKey", { index }));
    }
  } else if (!jump.password && !stored?.password) {
    report(field("password"), t("connectionDialog.validationJumpPassword", { index }));
  }
}

/** At most one problem of each tunnel, so that a row never shows two. */
function checkTunnels(draft: ConnectionDraft): Problem[] {
  // The first failed test ends the check of a tunnel, in the order name, local port, remote port,
  // local host, remote host. With an empty name and the port "0", only the name is reported.
  // `flatMap` takes a single problem as one entry and an empty array as none.
  return (draft.config.tunnels ?? []).flatMap((tunnel, place) => {
    const values = { index: place + 1 };
    const problem = (name: string, message: string): Problem => ({
      section: "tunnels",
      fieldId: `tunnel-${tunnel.id}-${name}`,
      message,
    });
    // A dynamic forward carries the remote port 0, which no other may have.
    const isWrongPort = (name: string, port: number) =>
      !resolveNumberDraft(draft, `tunnel-${tunnel.id}-${name}`, port, PORT_RANGE);
    const isDynamic = tunnel.type === "dynamic";
    const localHost = tunnel.localHost?.trim() ?? "";

    if (!tunnel.name.trim()) return problem("name", t("connectionDialog.validationTunnelName", values));
    // Unlike `hasWrongNumber`, this test takes the record's own port as fallback and refuses 0, so
    // a bad port is found even if nothing was typed.
    if (isWrongPort("local-port", tunnel.localPort)) {
      return problem("local-port", t("connectionDialog.validationTunnelPort", values));
    }
    if (!isDynamic && isWrongPort("remote-port", tunnel.remotePort)) {
      return problem("remote-port", t("connectionDialog.validationTunnelPort", values));
    }
    // Only a dynamic forward may leave the local host empty; `normalizeTunnel` then fills in
    // 127.0.0.1. A text such as "a b" is wrong for it too.
    if (!isHost(localHost) && !(isDynamic && !localHost)) {
      return problem("local-host", t("connectionDialog.validationTunnelHost", values));
    }
    if (!isDynamic && !isHost(tunnel.remoteHost ?? "")) {
      return problem("remote-host", t("connectionDialog.validationTunnelHost", values));
    }
    return [];
  });
}

/** How large a remote desktop may be made here. */
export function rdpRanges(): { width: Range; height: Range } {
  // Read anew with each call, so the upper limits follow the current work area.
  const { width, height } = getWorkAreaSize();
  return { width: [MIN_RDP_SIZE.width, width], height: [MIN_RDP_SIZE.height, height] };
}

/** A number that was stored before is not tested: it may come from a larger screen. */
const hasWrongNumber = (draft: ConnectionDraft, fieldId: string, range: Range): boolean =>
  resolveNumberDraft(draft, fieldId, 0, range) === undefined;

/**
 * Deliberately loose: any text of 1 to 253 characters without blanks inside, so
 * "build_7.example.com" passes. Blanks at the ends don't count, because they are trimmed before
 * saving.
 */
function isHost(value: string): boolean {
  const host = value.trim();
  return host.length > 0 && host.length <= 253 && !/\s/.test(host);
}

/** Whether it is what people give to `ssh`, such as "root@web", "web:2222" or "ssh://web". */
const isMoreThanHost = (value: string): boolean =>
  /[@/]/.test(value) || (value.includes(":") && getIpFamily(value) !== 6);

/**
 * Blanks inside are allowed, line breaks are not. A lone "\n" is trimmed away and fails as empty.
 */
function isUsername(value: string): boolean {
  const username = value.trim();
  return username.length > 0 && username.length <= 256 && !/[\r\n]/.test(username);
}

/**
 * Compares host, port and username only, so connections of different types can be twins as well.
 */
function leadsToSamePlace(other: ConnectionConfig, { config, portInput }: ConnectionDraft): boolean {
  const isSame = (one: string, another: string) => one.trim().toLowerCase() === another.trim().toLowerCase();
  // This also runs while the port is wrong: "22a" becomes NaN, which equals no port.
  return isSame(other.host, config.host) && other.port === Number(portInput) && isSame(other.username, config.username);
}

/** The record without what was only typed: blanks around texts, and texts of numbers. */
function normalize(draft: ConnectionDraft): ConnectionConfig {
  // Expects a draft without problems, since the port text is converted here without another test.
  const { config, portInput } = draft;
  // Falls back to the record's value when the typed text gives no number, as with a wrong width
  // left behind by another resolution. An undefined value without a text stays undefined.
  const number = <Value extends number | undefined>(fieldId: string, value: Value, range: Range) =>
    (resolveNumberDraft(draft, fieldId, value, range) ?? value) as Value;
  const port = (fieldId: string, value: number) => number(fieldId, value, PORT_RANGE);
  const { proxy, proxyJump, tunnels, rdp } = config;
  // The spread comes first, so fields not named here are kept and the cleaned ones replace theirs.
  // Sizes missing from an existing `rdp` get the default, and a proxy of another type passes
  // unchanged.
  return {
    ...config,
    name: config.name.trim(),
    host: config.host.trim(),
    username: config.username.trim(),
    port: Number(portInput),
    keepAliveInterval: number("connection-keep-alive", config.keepAliveInterval, KEEP_ALIVE_RANGE),
    connectTimeout: number("connection-timeout", config.connectTimeout, CONNECT_TIMEOUT_RANGE),
    rdp: rdp && {
      ...rdp,
      width: number("rdp-width", rdp.width ?? DEFAULT_RDP_DISPLAY.width, rdpRanges().width),
      height: number("rdp-height", rdp.height ?? DEFAULT_RDP_DISPLAY.height, rdpRanges().height),
    },
    proxy:
      proxy?.type === "socks5"
        ? {
            ...proxy,
            host: proxy.host.trim(),
            port: port("connection-proxy-port", proxy.port),
            username: proxy.username?.trim() || undefined,
          }
        : proxy,
    proxyJump: proxyJump?.map((jump) => ({
      ...jump,
      host: jump.host.trim(),
      username: jump.username.trim(),
      port: port(`jump-${jump.id}-port`, jump.port),
    })),
    tunnels: tunnels?.map((tunnel) => normalizeTunnel(tunnel, port)),
  };
}

/**
 * `||` rather than `??`, so that a host of blanks gets the default too. A dynamic forward keeps
 * its remote port 0, because the fallback in `number` replaces only undefined or null.
 */
const normalizeTunnel = (tunnel: TunnelConfig, port: (fieldId: string, value: number) => number): TunnelConfig => ({
  ...tunnel,
  name: tunnel.name.trim(),
  localHost: tunnel.localHost?.trim() || "127.0.0.1",
  localPort: port(`tunnel-${tunnel.id}-local-port`, tunnel.localPort),
  remoteHost: tunnel.remoteHost?.trim() || "localhost",
  remotePort: port(`tunnel-${tunnel.id}-remote-port`, tunnel.remotePort),
});
