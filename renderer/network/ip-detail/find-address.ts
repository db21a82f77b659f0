import { normalizeHostInput } from "../../../bridge/hosts.ts";

/** The IP address in a text such as "[2001:DB8::1]:22" or "see 1.2.3.4 here", in its usual form; empty without one. */
export const findAddress = (text: string): string => normalizeIpAddress(extractIp(text.trim()));

function extractIp(text: string): string {
  const bracketed = /\[([\da-f:.%]+)\]/i.exec(text)?.[1];
  if (bracketed) return bracketed;
  const run = /[\da-f:.%]{2,64}/i.exec(text)?.[0];
  if (run && run.split(":").length > 2) return run;
  // Not inside a longer number, whose tail would pass for another address.
  return /(?<!\d)\d{1,3}(?:\.\d{1,3}){3}(?!\d)/.exec(text)?.[0] ?? text;
}

function normalizeIpAddress(text: string): string {
  const address = normalizeHostInput(text);
  if (/^\d+(?:\.\d+){3}$/.test(address)) {
    const octets = address.split(".").map(Number);
    return octets.every((octet) => octet <= 255) ? octets.join(".") : "";
  }
  if (!/^[\da-f:.]+$/i.test(address)) return "";
  return URL.parse(`http://[${address}]`)?.hostname.slice(1, -1) ?? "";
}
