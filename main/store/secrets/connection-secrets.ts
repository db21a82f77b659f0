import { normalizeHostInput } from "../../../bridge/hosts.ts";
import type { ConnectionConfig, JumpHostConfig } from "../../../bridge/records/connections.ts";
import { SAFE_PREFIX } from "../../../bridge/stored-secrets.ts";
import type { SecretCipher, SecretForms } from "./secret-cipher.ts";

const LOGIN_SECRETS = [
  ["password", "password"],
  ["privateKey", "private key"],
  ["passphrase", "passphrase"],
] as const;

interface LoginSecrets {
  password?: string;
  privateKey?: string;
  passphrase?: string;
}

/** A copy with plain secrets and hosts as they are dialled, for the session that is about to start and nobody else. */
export function openConnectionSecrets(cipher: SecretCipher, config: ConnectionConfig): ConnectionConfig {
  const openLogin = <Login extends LoginSecrets & { host: string }>(login: Login): Login => ({
    ...login,
    host: normalizeHostInput(login.host),
    password: cipher.decrypt(login.password ?? ""),
    privateKey: cipher.decrypt(login.privateKey ?? ""),
    passphrase: cipher.decrypt(login.passphrase ?? ""),
  });
  const opened = openLogin(config);
  const { proxy, proxyJump } = config;
  if (proxy) {
    opened.proxy = { ...proxy, host: normalizeHostInput(proxy.host) };
    if (proxy.password) opened.proxy.password = cipher.decrypt(proxy.password);
  }
  if (proxyJump) opened.proxyJump = proxyJump.map(openLogin);
  return opened;
}

/** A copy of the connection in which `change` has replaced each secret that is there. */
export function mapConnectionSecrets(
  connection: ConnectionConfig,
  change: (secret: string, label: string) => string,
): ConnectionConfig {
  const mapLogin = <Login extends LoginSecrets>(login: Login, owner: string): Login => {
    const mapped = { ...login };
    for (const [field, label] of LOGIN_SECRETS) {
      const secret = login[field];
      if (secret) mapped[field] = change(secret, `${owner} ${label}`);
    }
    return mapped;
  };
  const { id, proxy, proxyJump } = connection;
  const mapped = mapLogin(connection, id);
  if (proxy?.password) mapped.proxy = { ...proxy, password: change(proxy.password, `${id} proxy password`) };
  if (proxyJump) mapped.proxyJump = proxyJump.map((host, index) => mapLogin(host, `${id} jump ${index}`));
  return mapped;
}

/**
 * A page's copy of the connection with the secrets that it was given without, because their vault is gone. A merge would
 * otherwise take them for changes that others have made meanwhile.
 */
export function withLostSecrets(
  secrets: SecretForms,
  copy: ConnectionConfig,
  stored: ConnectionConfig | undefined,
): ConnectionConfig {
  const complete = <Login extends LoginSecrets>(login: Login, other: LoginSecrets = {}): Login => {
    const completed = { ...login };
    for (const [field] of LOGIN_SECRETS) {
      const secret = other[field];
      if (secret && login[field] === "" && secrets.leaveOutLost(secret) === "") completed[field] = secret;
    }
    return completed;
  };
  const storedJumps = stored?.proxyJump ?? [];
  const { proxy, proxyJump } = copy;
  return {
    ...complete(copy, stored),
    ...(proxy && { proxy: complete(proxy, stored?.proxy) }),
    ...(proxyJump && {
      proxyJump: proxyJump.map((jump) =>
        complete(
          jump,
          storedJumps.find((other) => (other.id ? other.id === jump.id : isSameLogin(other, jump))),
        ),
      ),
    }),
  };
}

const isSameLogin = (one: JumpHostConfig, other: JumpHostConfig): boolean =>
  one.host === other.host && one.port === other.port && one.username === other.username;

/**
 * Seals every secret of the connections in the best form that is available now, in place, and counts those that
 * changed. One that cannot be opened stays as it is.
 */
export function resealConnectionSecrets(secrets: SecretForms, connections: ConnectionConfig[]): number {
  let migrated = 0;
  const reseal = (secret: string, label: string): string => {
    if (secret.startsWith(SAFE_PREFIX) && !secrets.isVaultUnlocked) return secret;
    const resealed = secrets.reseal(secret, label);
    if (resealed !== secret) migrated += 1;
    return resealed;
  };
  for (const connection of connections) Object.assign(connection, mapConnectionSecrets(connection, reseal));
  return migrated;
}
