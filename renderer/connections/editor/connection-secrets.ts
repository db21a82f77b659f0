import type { ConnectionConfig, JumpHostConfig, ProxyConfig } from "../../../bridge/records/connections.ts";

type Encrypt = (secret: string) => Promise<string>;

/**
 * The copy of a saved connection that a form may hold. A stored secret never goes back into a field: what stands in one
 * was typed there, and an empty one means that the stored secret stays.
 */
export function redactStoredSecrets(connection: ConnectionConfig): ConnectionConfig {
  const none = { password: "", privateKey: "", passphrase: "" };
  const { proxy, proxyJump } = connection;
  return {
    ...connection,
    ...none,
    ...(proxy?.type === "socks5" && { proxy: withoutPassword(proxy) }),
    ...(proxyJump && { proxyJump: proxyJump.map((jump) => ({ ...jump, ...none })) }),
  };
}

function withoutPassword({ password: _, ...proxy }: ProxyConfig): ProxyConfig {
  return proxy;
}

/**
 * Returns an id that a jump host keeps, whatever else is changed in it. One that was saved without an id gets one made
 * of its place and address.
 */
export function proxyJumpIdentity(jump: JumpHostConfig, place = 0): string {
  const { id, host, port, username, authMethod } = jump;
  return id || `legacy:${place}:${hashLegacyJump([host, port, username, authMethod].join("\0"))}`;
}

/** The stored jump host from which an edited one was made. */
export function findStoredJump(stored: ConnectionConfig | undefined, id: string | undefined) {
  return stored?.proxyJump?.findLast((jump, place) => proxyJumpIdentity(jump, place) === id);
}

/** These identities are stored with the connections, so the numbers below must never change. */
function hashLegacyJump(text: string): string {
  let first = 0x811c9dc5;
  let second = 0x9e3779b9;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    first = Math.imul(first ^ unit, 0x01000193);
    second = Math.imul(second ^ unit, 0x85ebca6b);
  }
  return [first, second].map((half) => (half >>> 0).toString(16).padStart(8, "0")).join("");
}

/**
 * The record to store for an edited connection: what was typed is encrypted, what was left blank is taken from the
 * stored record, and what the connection's type and way of logging in don't use is dropped.
 */
export async function prepareConnectionForSave(
  edited: ConnectionConfig,
  stored: ConnectionConfig | undefined,
  encrypt: Encrypt,
): Promise<ConnectionConfig> {
  const isRdp = edited.type === "rdp";
  const proxy = isRdp ? undefined : await sealProxy(edited.proxy, stored?.proxy, encrypt);
  const jumps = isRdp ? undefined : edited.proxyJump;
  const proxyJump =
    jumps &&
    (await Promise.all(
      jumps.map(async (jump) => ({ ...jump, ...(await sealLogin(jump, findStoredJump(stored, jump.id), encrypt)) })),
    ));
  const login = await sealLogin(isRdp ? { ...edited, authMethod: "password" } : edited, stored, encrypt);
  return {
    ...edited,
    ...(isRdp && { tunnels: [], useAgent: undefined, agentForward: undefined, logSession: undefined }),
    proxy,
    proxyJump,
    password: login.password ?? "",
    privateKey: (!isRdp && login.privateKey) || "",
    passphrase: (!isRdp && login.passphrase) || "",
  };
}

async function sealProxy(edited: ProxyConfig | undefined, stored: ProxyConfig | undefined, encrypt: Encrypt) {
  if (edited?.type !== "socks5") return edited;
  if (edited.password) return { ...edited, password: await encrypt(edited.password) };
  // The user takes the login away by leaving both of its fields blank.
  const password = stored?.type === "socks5" && edited.username ? stored.password : undefined;
  return { ...edited, password };
}

type Login = Pick<JumpHostConfig, "authMethod" | "password" | "privateKey" | "passphrase">;

/**
 * The secrets that a way of logging in uses. The others are kept until the user chooses another way, because some
 * servers want both a key and a password.
 */
async function sealLogin(edited: Login, stored: Login | undefined, encrypt: Encrypt) {
  const isWayKept = edited.authMethod === stored?.authMethod;
  const usesKey = edited.authMethod === "publickey";
  const seal = async (secret: "password" | "privateKey" | "passphrase", isUsed: boolean) => {
    if (!isUsed) return isWayKept ? stored?.[secret] : undefined;
    const typed = edited[secret];
    return typed ? encrypt(typed) : stored?.[secret];
  };
  return {
    password: await seal("password", !usesKey),
    privateKey: await seal("privateKey", usesKey),
    // A new key comes with its own passphrase, or has none.
    passphrase: usesKey && edited.privateKey && !edited.passphrase ? undefined : await seal("passphrase", usesKey),
  };
}
