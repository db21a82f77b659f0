import { normalizeHostInput } from "../../../bridge/hosts.ts";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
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
  const resealLogin = (login: LoginSecrets, owner: string) => {
    for (const [field, label] of LOGIN_SECRETS) {
      const secret = login[field];
      if (secret) login[field] = reseal(secret, `${owner} ${label}`);
    }
  };

  for (const connection of connections) {
    const { id, proxy, proxyJump } = connection;
    resealLogin(connection, id);
    if (proxy?.password) connection.proxy = { ...proxy, password: reseal(proxy.password, `${id} proxy password`) };
    if (proxyJump?.length) {
      connection.proxyJump = proxyJump.map((host) => ({ ...host }));
      for (const [index, host] of connection.proxyJump.entries()) resealLogin(host, `${id} jump ${index}`);
    }
  }
  return migrated;
}
