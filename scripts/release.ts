/** Makes the key pair that releases are signed with, and the signed manifest of a package. */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { parseArgs } from "node:util";
import { ZipBuffer } from "node:zlib";
import { sha256File } from "../main/update/download.ts";
import { requireHttpsUrl, VERSION_PATTERN, verifyUpdateMetadata } from "../main/update/manifest.ts";
import { messageOf } from "../main/utils/logs.ts";
import { signManifest, writeKeyPair } from "./release/signing.ts";
import { securityEntry } from "./release/update-package.ts";

const USAGE = `npm run release -- keys <folder outside the repository>
npm run release -- sign <package.zip> --key <private key> --url <https address of the package>
                        [--changelog <text file>] [--min-version <x.y.z>] [--forced] [--new-key]`;

const { positionals, values: options } = readArguments();
const [command, target] = positionals;

try {
  if (command === "keys" && target) makeKeys(path.resolve(target));
  else if (command === "sign" && target && options.key && options.url) await sign(target, options.key, options.url);
  else fail(USAGE);
} catch (error) {
  fail(messageOf(error));
}

function readArguments() {
  try {
    return parseArgs({
      allowPositionals: true,
      options: {
        key: { type: "string" },
        url: { type: "string" },
        changelog: { type: "string" },
        "min-version": { type: "string" },
        forced: { type: "boolean", default: false },
        "new-key": { type: "boolean", default: false },
      },
    });
  } catch (error) {
    return fail(`${messageOf(error)}\n\n${USAGE}`);
  }
}

function makeKeys(folder: string): void {
  const repository = path.dirname(import.meta.dirname);
  if ((folder + path.sep).startsWith(repository + path.sep)) fail("The private key must lie outside the repository.");
  console.log(Object.values(writeKeyPair(folder)).join("\n"));
}

async function sign(packagePath: string, keyPath: string, url: string): Promise<void> {
  const minVersion = options["min-version"];
  if (minVersion && !VERSION_PATTERN.test(minVersion)) fail("--min-version takes three numbers, such as 1.2.0.");
  const archive = new ZipBuffer(readFileSync(packagePath));
  const readEntry = (name: string) => archive.get(name).contentSync().toString();
  const { version, buildId } = JSON.parse(readEntry(securityEntry("build")));
  const release = {
    version,
    url: requireHttpsUrl(url),
    sha256: await sha256File(packagePath),
    minVersion,
    forced: options.forced,
    changelog: options.changelog ? readFileSync(options.changelog, "utf8").trim() : "",
    buildId,
  };
  const manifest = signManifest(release, readFileSync(keyPath, "utf8"));
  try {
    if (!options["new-key"]) verifyUpdateMetadata(manifest, () => readEntry(securityEntry("publicKey")));
  } catch {
    fail("The package does not carry the public half of this key. To change the key on purpose, add --new-key.");
  }
  const manifestPath = path.join(path.dirname(packagePath), "latest.json");
  writeFileSync(manifestPath, `${JSON.stringify(manifest, undefined, 2)}\n`);
  console.log(manifestPath);
}

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}
