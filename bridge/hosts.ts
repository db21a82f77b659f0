/** The host as it is dialled: without surrounding white space and without the brackets of an IPv6 address. */
export function normalizeHostInput(value: string): string {
  const host = value.trim();
  return host.startsWith("[") && host.endsWith("]") && host.length > 1 ? host.slice(1, -1) : host;
}

/** Whether a host may be handed to the system's own network programs, which take a leading "-" for an option. */
export function isValidHostInput(value: string): boolean {
  return /^(?!-)[A-Za-z0-9._:%-]{1,253}$/.test(normalizeHostInput(value));
}

export function getIpFamily(value: string): 0 | 4 | 6 {
  const address = normalizeHostInput(value).replace(/%.*$/s, "");
  if (isIpv4(address)) return 4;
  return isIpv6(address) ? 6 : 0;
}

function isIpv4(address: string): boolean {
  const parts = address.split(".");
  return parts.length === 4 && parts.every((part) => /^(0|[1-9]\d{0,2})$/.test(part) && Number(part) <= 255);
}

function isIpv6(address: string): boolean {
  const halves = address.split("::");
  if (halves.length > 2) return false;
  const groups = halves.flatMap((half) => (half === "" ? [] : half.split(":")));
  const last = groups.at(-1) ?? "";
  const endsInIpv4 = last.includes(".");
  if (endsInIpv4 && (!isIpv4(last) || address.endsWith("::"))) return false;
  const hexGroups = endsInIpv4 ? groups.slice(0, -1) : groups;
  if (!hexGroups.every((group) => /^[0-9a-f]{1,4}$/i.test(group))) return false;
  const length = hexGroups.length + (endsInIpv4 ? 2 : 0);
  return halves.length === 2 ? length <= 7 : length === 8;
}
