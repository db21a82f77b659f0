import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { createHome, type Owner } from "./browser.ts";

/**
 * Answers requests on all addresses, and notes whatever arrives from the program: also packets and look-ups of names.
 */
const WATCHER = `
import { appendFileSync, existsSync } from "node:fs";
import { createSocket } from "node:dgram";
import { createServer } from "node:http";
const note = (text) => appendFileSync(process.argv[2], text + "\\n");
const server = () => createServer((request, response) => {
  note(request.method + " " + request.headers.host + request.url);
  response.writeHead(200, { "Access-Control-Allow-Origin": "*" }).end("here");
}).on("connect", (request, socket) => {
  note("CONNECT " + request.url);
  socket.destroy();
});
const isOutside = (address) => !/^(::ffff:127\\.|::1$)/.test(address);
for (const port of [80, 443]) {
  server().on("connection", ({ localAddress }) => isOutside(localAddress) && note("TCP " + localAddress)).listen(port);
}
for (const port of [53, 3478, 5353]) createSocket("udp4", () => note("UDP " + port)).bind(port);
server().listen(8080, () => note("ready"));
// The test is over when its folder has gone.
setInterval(() => existsSync(process.argv[2]) || process.exit(), 500);
`;

/** Every address leads back to the watcher. The browser's pipes must end with the browser. */
const SET_UP = `
ip link add outside type veth peer name inside
ip address add 10.9.9.9/24 dev outside
for name in lo outside inside; do ip link set "$name" up; done
ip route add local default dev lo
echo nameserver 192.0.2.53 > "$1/resolv.conf"
mount --bind "$1/resolv.conf" /etc/resolv.conf
"$2" "$1/watcher.mjs" "$1/notes" 2>/dev/null 3>&- 4>&- &
until [ -s "$1/notes" ]; do sleep 0.1; done
shift 2
exec chromium "$@"`;

/** A browser in a network of its own, where `http://127.0.0.1:8080` answers. `notes` tells all that it has sent. */
export function createWatchedBrowser(t: Owner): { browserPath: string; notes(): string[] } {
  const directory = createHome(t);
  const at = (name: string) => path.join(directory, name);
  writeFileSync(at("watcher.mjs"), WATCHER);
  writeFileSync(at("set-up"), SET_UP);
  const command = `exec unshare --net --mount sh -e '${at("set-up")}' '${directory}' '${process.execPath}' "$@"`;
  writeFileSync(at("browser"), `#!/bin/sh\n${command}\n`);
  chmodSync(at("browser"), 0o755);
  return { browserPath: at("browser"), notes: () => readFileSync(at("notes"), "utf8").trim().split("\n").slice(1) };
}
