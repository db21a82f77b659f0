import type { Algorithms, CipherAlgorithm, KexAlgorithm, MacAlgorithm, ServerHostKeyAlgorithm } from "ssh2";
import type { KnownHostEntry } from "../../../bridge/records/connections.ts";
import type { SshAlgorithms } from "../../../bridge/records/settings.ts";
import { ALGORITHM_NAMES } from "./ssh2-internals.ts";

/** The AES-GCM ciphers are several times as fast as the others on every machine of the last ten years. */
const CIPHERS = [
  "aes128-gcm@openssh.com",
  "aes256-gcm@openssh.com",
  "chacha20-poly1305@openssh.com",
  "aes128-ctr",
  "aes192-ctr",
  "aes256-ctr",
];

export interface NegotiationOptions {
  algorithms?: SshAlgorithms | undefined;
  compression?: boolean | undefined;
  /** The trusted keys of this one server. */
  knownKeys: readonly KnownHostEntry[];
}

export function chooseAlgorithms({ algorithms = {}, compression, knownKeys }: NegotiationOptions): Algorithms {
  const { cipher, kex, hmac } = algorithms;
  return {
    cipher: (cipher?.length
      ? usable("cipher", cipher, ALGORITHM_NAMES.SUPPORTED_CIPHER)
      : CIPHERS) as CipherAlgorithm[],
    ...(kex?.length ? { kex: usable("key exchange", kex, ALGORITHM_NAMES.SUPPORTED_KEX) as KexAlgorithm[] } : {}),
    ...(hmac?.length ? { hmac: usable("MAC", hmac, ALGORITHM_NAMES.SUPPORTED_MAC) as MacAlgorithm[] } : {}),
    serverHostKey: hostKeyOrder(knownKeys) as ServerHostKeyAlgorithm[],
    compress: compression ? ["zlib@openssh.com", "zlib", "none"] : ["none"],
  };
}

/** The user's order, without the names that this client does not know. */
function usable(kind: string, wanted: readonly string[], supported: readonly string[]): string[] {
  const known = wanted.map((name) => name.trim()).filter((name) => supported.includes(name));
  if (known.length === 0) throw new Error(`no matching ${kind}: this client supports none of ${wanted.join(", ")}`);
  return known;
}

/** Known key types come first, so that a server with several keys offers the one that the user has accepted. */
function hostKeyOrder(knownKeys: readonly KnownHostEntry[]): string[] {
  const isKnown = (algorithm: string) =>
    knownKeys.some(({ keyType }) => keyType === (algorithm.startsWith("rsa-sha2-") ? "ssh-rsa" : algorithm));
  const all = ALGORITHM_NAMES.DEFAULT_SERVER_HOST_KEY;
  return [...all.filter(isKnown), ...all.filter((algorithm) => !isKnown(algorithm))];
}
