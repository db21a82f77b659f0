import { runProgram } from "./run-program.ts";

/** Proxies in the format of the usual environment variables. Requests are sent directly if their protocol has none. */
export interface ProxySettings {
  http_proxy?: string;
  https_proxy?: string;
  /** Hosts that are reached directly, with commas between them. */
  no_proxy?: string;
}

/**
 * The proxy that the environment names, else the one set by hand in the settings of Windows, macOS or GNOME.
 * Configuration scripts (PAC) and SOCKS proxies are not followed.
 */
export async function readSystemProxy(platform = process.platform, environment = process.env): Promise<ProxySettings> {
  const variable = (name: string) => environment[name] || environment[name.toUpperCase()] || undefined;
  const [http_proxy, https_proxy, no_proxy] = ["http_proxy", "https_proxy", "no_proxy"].map(variable);
  if (http_proxy || https_proxy) return { http_proxy, https_proxy, no_proxy };
  const read = platform === "win32" ? readWindowsProxy : platform === "darwin" ? readMacProxy : readGnomeProxy;
  return read().catch(() => ({})); // a desktop without the program has no such settings
}

const addressOf = (host?: string, port?: string) => (host && Number(port) > 0 ? `${host}:${port}` : undefined);

async function readWindowsProxy(): Promise<ProxySettings> {
  const key = "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings";
  const { output } = await runProgram("reg.exe", ["query", key]);
  const value = (name: string) => output.match(new RegExp(`^\\s*${name}\\s+REG_\\w+[ \\t]+(.*\\S)`, "m"))?.[1] ?? "";
  if (Number(value("ProxyEnable")) !== 1) return {};
  // One address for all protocols, or "http=a:1;https=b:2".
  const servers = value("ProxyServer");
  const server = (protocol: string) =>
    servers.includes("=") ? servers.match(new RegExp(`(?:^|;)${protocol}=([^;]+)`))?.[1] : servers;
  return {
    http_proxy: server("http"),
    https_proxy: server("https"),
    no_proxy: value("ProxyOverride").replaceAll(";", ","),
  };
}

async function readMacProxy(): Promise<ProxySettings> {
  const { output } = await runProgram("scutil", ["--proxy"]);
  const value = (name: string) => output.match(new RegExp(`^\\s*${name} : (.+)`, "m"))?.[1];
  const server = (protocol: string) =>
    value(`${protocol}Enable`) === "1" ? addressOf(value(`${protocol}Proxy`), value(`${protocol}Port`)) : undefined;
  const exceptions = Array.from(output.matchAll(/^\s*\d+ : (.+)/gm), ([, host]) => host);
  return { http_proxy: server("HTTP"), https_proxy: server("HTTPS"), no_proxy: exceptions.join(",") };
}

async function readGnomeProxy(): Promise<ProxySettings> {
  const { output } = await runProgram("gsettings", ["list-recursively", "org.gnome.system.proxy"]);
  const value = (name: string) =>
    output.match(new RegExp(`^org\\.gnome\\.system\\.${name} (.*)`, "m"))?.[1]?.replace(/^@as|['[\] ]/g, "");
  if (value("proxy mode") !== "manual") return {};
  const server = (protocol: string) => addressOf(value(`proxy.${protocol} host`), value(`proxy.${protocol} port`));
  return { http_proxy: server("http"), https_proxy: server("https"), no_proxy: value("proxy ignore-hosts") };
}
