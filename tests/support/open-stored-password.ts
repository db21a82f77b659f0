/**
 * Opens a password as another program would that knows nothing of the application but the form of its files.
 * Arguments: the data directory, the id of a connection, the recovery password.
 */
import { createDecipheriv, scryptSync } from "node:crypto";
import { readFileSync } from "node:fs";

const [directory, connectionId, recoveryPassword] = process.argv.slice(2) as [string, string, string];
const readJson = (name: string) => JSON.parse(readFileSync(`${directory}/${name}`, "utf8"));

function open(key: Buffer, sealed: string): Buffer {
  const [iv, tag, text] = sealed.split(".").map((part) => Buffer.from(part, "base64"));
  if (!iv || !tag || !text) throw new Error("An encrypted value has three parts");
  const decipher = createDecipheriv("aes-256-gcm", key, iv).setAuthTag(tag);
  return Buffer.concat([decipher.update(text), decipher.final()]);
}

const { salt, wrappedKey } = readJson("credential-vault.json").metadata;
const cost = { N: 32768, r: 8, p: 1, maxmem: 64 * 1024 * 1024 };
const dataKey = open(scryptSync(recoveryPassword, Buffer.from(salt, "base64"), 32, cost), wrappedKey);
const { password } = readJson("connections.json").connections[connectionId];
process.stdout.write(open(dataKey, password.slice("portable:v1:".length)).toString("utf8"));
