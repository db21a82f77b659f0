/**
 * Makes what a user installs: one folder that can lie anywhere, with the program to start, the application and the
 * Node.js that runs it, for the system on which this runs. It is packed twice: to be unpacked by hand, and as the ZIP
 * file that an installed program updates itself from.
 */
import { execFileSync } from "node:child_process";
import { createPublicKey, randomUUID } from "node:crypto";
import { cpSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { parseArgs } from "node:util";
import { requireHttpsUrl } from "../main/update/manifest.ts";
import { APPLICATION, RUNTIME } from "../main/update/program-layout.ts";
import { packagesOf } from "./release/core-packages.ts";
import { writeStarter } from "./release/starter.ts";
import { securityEntry, writeUpdatePackage } from "./release/update-package.ts";

const root = path.dirname(import.meta.dirname);
const { values: options } = parseArgs({
  allowNegative: true,
  options: {
    output: { type: "string", default: path.join(root, "dist", "package") },
    service: { type: "string" },
    website: { type: "string" },
    "public-key": { type: "string" },
    compression: { type: "boolean", default: true },
  },
});
const { version, name } = JSON.parse(readFileSync(path.join(root, "package.json"), "utf8"));
const packageName = `${name}-${version}-${process.platform}-${process.arch}`;
const output = path.resolve(options.output);
const program = path.join(output, packageName);
const application = path.join(program, APPLICATION);

rmSync(program, { recursive: true, force: true });
writeSecurityFiles();
copyApplication();
writeStarter(program);

const tarName = `${packageName}.tar${options.compression ? ".gz" : ""}`;
execFileSync("tar", [options.compression ? "-czf" : "-cf", tarName, packageName], { cwd: output });
await writeUpdatePackage(program, `${program}.zip`, options.compression ? "deflate" : "store");
console.log(`${path.join(output, tarName)}\n${program}.zip`);

function writeSecurityFiles(): void {
  const write = (file: Parameters<typeof securityEntry>[0], content: string) => {
    const target = path.join(program, securityEntry(file));
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, content);
  };
  const [serviceUrl, website] = [options.service, options.website].map((url) => url && requireHttpsUrl(url));
  write("build", JSON.stringify({ version, buildId: randomUUID() }));
  write("service", JSON.stringify({ serviceUrl, website }));
  if (!options["public-key"]) return;
  // Derives the public key, so that a private key given by mistake is not shipped.
  const key = createPublicKey(readFileSync(options["public-key"]));
  if (key.asymmetricKeyType !== "ed25519") throw new Error("The public key must be an Ed25519 key");
  write("publicKey", key.export({ type: "spki", format: "pem" }).toString());
}

function copyApplication(): void {
  const copy = (from: string, to: string) => cpSync(from, to, { recursive: true, dereference: true });
  for (const item of ["main/app/launch.js", "dist/core", "dist/renderer", "resources"]) {
    copy(path.join(root, item), path.join(application, item));
  }
  for (const folder of packagesOf(globSync("dist/core/*.js", { cwd: root })))
    copy(folder, path.join(application, path.relative(root, folder)));
  writeFileSync(path.join(application, "package.json"), JSON.stringify({ name, version, type: "module" }));
  copy(process.execPath, path.join(program, RUNTIME));
}
