/*
 * Runs an HTTPS server on loopback with a self-signed certificate made at each start. The test
 * changes `routes` and reads `posts` while the server runs, as both are the very objects that the
 * request listener uses.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import https from "node:https";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { text } from "node:stream/consumers";
import { createHome, type Owner } from "./browser.ts";

/**
 * The maker's service on loopback HTTPS. A test fills `routes` by path; `posts` holds what was sent to it. A client has
 * to trust `certificatePath`, another process through `NODE_EXTRA_CA_CERTS`.
 */
export async function startUpdateService(t: Owner) {
  const folder = createHome(t);
  const [keyPath, certificatePath] = [path.join(folder, "key.pem"), path.join(folder, "certificate.pem")];
  // Clients connect by address, so the certificate has to name that IP; `-nodes` leaves the key
  // without a passphrase.
  const request = "req -x509 -newkey ed25519 -nodes -subj /CN=service -addext subjectAltName=IP:127.0.0.1".split(" ");
  execFileSync("openssl", [...request, "-keyout", keyPath, "-out", certificatePath], { stdio: "pipe" });

  const routes: Record<string, (response: ServerResponse) => unknown> = {};
  const posts: [path: string, body: string][] = [];
  const server = https.createServer({ key: readFileSync(keyPath), cert: readFileSync(certificatePath) });
  server.on("request", async (incoming, response) => {
    const { url = "", method } = incoming;
    // The body is read in full before the route answers, so a client that has its reply finds its
    // post recorded, even after a 404.
    if (method === "POST") posts.push([url, await text(incoming)]);
    if (routes[url]) routes[url](response);
    else response.writeHead(404).end();
  });
  // Kept-alive connections would otherwise hold the server open.
  t.after(() => server.close().closeAllConnections());
  // Port 0 lets the system choose a free one, known once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  return { url: `https://127.0.0.1:${(server.address() as AddressInfo).port}`, certificatePath, routes, posts };
}
