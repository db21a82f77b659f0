/** The configuration files that rclone needs for one transfer. They contain the server's credentials. */
import { createPrivateKey, randomUUID } from "node:crypto";
import { lstatSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import type { ConnectionConfig, KnownHostEntry } from "../../../bridge/records/connections.ts";
import { hasLineBreak } from "../../../bridge/records/rules.ts";
import { decryptPassword } from "../../store/stores.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { makePrivateDirectory } from "../../utils/private-files.ts";
import { obscurePassword } from "./program.ts";

const OWN_FILE_NAME = /^(rclone|key|known_hosts)-/;
const KEEP_AFTER_END_MS = 5000;

const configDir = path.join(tmpdir(), "zyravik-rclone");
let configDirEnsured = false;

export class RcloneConfigFiles {
  readonly remoteName: string;
  readonly configFile: string;
  readonly #keyFile: string;
  readonly #knownHostsFile: string;
  readonly #connection: ConnectionConfig;

  constructor(connection: ConnectionConfig) {
    const plainId = connection.id.replace(/[^A-Za-z0-9]/g, "");
    const uniqueId = `${plainId.slice(0, 16)}-${randomUUID()}`;
    this.#connection = connection;
    this.remoteName = `bs${plainId.slice(0, 8)}`;
    this.configFile = path.join(configDir, `rclone-${uniqueId}.conf`);
    this.#keyFile = path.join(configDir, `key-${uniqueId}`);
    this.#knownHostsFile = path.join(configDir, `known_hosts-${uniqueId}`);
  }

  /** Writes nothing if the connection is not suitable, or if the signal has been aborted. */
  async writeConfig(program: string, signal: AbortSignal): Promise<void> {
    const { host, port, username, knownHosts = [] } = this.#connection;
    const address = [
      `host = ${safeConfigValue(host, "主机")}`,
      `port = ${port}`,
      `user = ${safeConfigValue(username, "用户名")}`,
    ];
    const knownHostLines = buildRcloneKnownHosts(knownHosts);
    if (!knownHostLines) throw coreFailure("rclone 高速传输需要先通过 SSH 主机指纹验证；请重新连接并确认主机密钥");
    const login = await this.#login(program);
    const lines = [
      `[${this.remoteName}]`,
      "type = sftp",
      ...address,
      ...login.lines,
      "use-insecure-hash = false",
      `known_hosts_file = ${this.#knownHostsFile}`,
      // Otherwise rclone might request a host key of another type, which the user has not confirmed, and reject it.
      `host_key_algorithms = ${acceptedAlgorithms(this.#connection).join(" ")}`,
    ];

    signal.throwIfAborted();
    ensureConfigDir();
    const write = (file: string, text: string) => writeFileSync(file, text, { mode: 0o600, flag: "wx" });
    if (login.key) write(this.#keyFile, login.key);
    write(this.#knownHostsFile, knownHostLines);
    write(this.configFile, `${lines.join("\n")}\n`);
  }

  /** Removes the files after some seconds, because an rclone that is being stopped may still save its configuration. */
  removeLater(): void {
    setTimeout(removeFiles, KEEP_AFTER_END_MS, [this.configFile, this.#keyFile, this.#knownHostsFile]).unref();
  }

  async #login(program: string): Promise<{ lines: string[]; key?: string }> {
    const { authMethod, password, privateKey, passphrase } = this.#connection;
    const open = (stored: string | undefined) => (stored ? decryptPassword(stored) : "");
    const secretLine = async (name: string, secret: string) =>
      secret ? [`${name} = ${await obscurePassword(program, secret)}`] : [];

    if (authMethod === "keyboard-interactive") return { lines: ["ask-password = true"] };
    // A server may require both a password and a key.
    const passwordLine = await secretLine("pass", open(password));
    if (!privateKey) return { lines: passwordLine };
    const readable = readableKey(open(privateKey), open(passphrase));
    const keyLines = [`key_file = ${this.#keyFile}`, ...(await secretLine("key_file_pass", readable.passphrase))];
    return { lines: [...passwordLine, ...keyLines], key: readable.key };
  }
}

/** Decrypts keys in the PKCS#8 format, which our key store writes: rclone can only read those without a passphrase. */
function readableKey(key: string, passphrase: string): { key: string; passphrase: string } {
  if (!passphrase || !/-----BEGIN (ENCRYPTED )?PRIVATE KEY-----/.test(key)) return { key, passphrase };
  const opened = createPrivateKey({ key, passphrase }).export({ type: "pkcs8", format: "pem" });
  return { key: opened.toString(), passphrase: "" };
}

function safeConfigValue(value: string, label: string): string {
  if (hasLineBreak(value)) throw coreFailure("{}包含非法换行符", { values: [label] });
  return value;
}

export function buildRcloneKnownHosts(entries: KnownHostEntry[]): string {
  const lines = entries.map(({ host, port, keyType, keyBase64 }) => {
    if (!keyType || !keyBase64) return "";
    const isValid = /^[A-Za-z0-9@._+-]+$/.test(keyType) && /^[A-Za-z0-9+/]+={0,2}$/.test(keyBase64);
    if (!isValid) throw coreFailure("主机密钥记录格式无效");
    safeConfigValue(host, "主机");
    return `${port === 22 ? host : `[${host}]:${port}`} ${keyType} ${keyBase64}\n`;
  });
  return lines.join("");
}

function acceptedAlgorithms({ host, port, knownHosts = [] }: ConnectionConfig): string[] {
  return knownHosts.flatMap(({ keyType, keyBase64, ...entry }) => {
    if (!keyType || !keyBase64 || entry.host !== host || entry.port !== port) return [];
    return keyType === "ssh-rsa" ? ["rsa-sha2-512", "rsa-sha2-256", keyType] : [keyType];
  });
}

/** Checks the directory before each transfer, because the system may delete temporary files while we are running. */
function ensureConfigDir(): void {
  makePrivateDirectory(configDir);
  if (configDirEnsured) return;
  configDirEnsured = true;
  removeAllConfigFiles();
}

/** Removes the files of all transfers, including those left by an earlier run of the program. */
export function removeAllConfigFiles(): void {
  // Another user may have created a link with this name, to make us delete files elsewhere.
  if (!lstatSync(configDir, { throwIfNoEntry: false })?.isDirectory()) return;
  const names = readdirSync(configDir).filter((name) => OWN_FILE_NAME.test(name));
  removeFiles(names.map((name) => path.join(configDir, name)));
}

function removeFiles(files: string[]): void {
  for (const file of files) {
    try {
      rmSync(file, { force: true });
    } catch (error) {
      debugLog("rclone", `Could not remove ${file}: ${messageOf(error)}`);
    }
  }
}
