import { BlockList, isIP } from "node:net";
import { normalizeHostInput } from "../../../bridge/hosts.ts";
import { LOCAL_NETWORK_LABEL, RESERVED_ADDRESS_LABEL } from "../../../bridge/records/geo-labels.ts";

/** An empty text or "*" stands for the public address of this computer. */
export const isOwnAddress = (text: string): boolean => text === "" || text === "*";

export const isLookupTarget = (text: string): boolean => isOwnAddress(text) || isIP(normalizeHostInput(text)) !== 0;

const NON_PUBLIC_RANGES = [
  {
    label: LOCAL_NETWORK_LABEL,
    ranges: blockListOf(
      ["::1/128", "fe80::/10", "fc00::/7"],
      ["10.0.0.0/8", "127.0.0.0/8", "169.254.0.0/16", "172.16.0.0/12", "192.168.0.0/16", "100.64.0.0/10"],
    ),
  },
  {
    label: RESERVED_ADDRESS_LABEL,
    ranges: blockListOf(
      ["::/128", "ff00::/8", "2001:db8::/32"],
      ["0.0.0.0/8", "224.0.0.0/3", "192.0.2.0/24", "198.18.0.0/15", "198.51.100.0/24", "203.0.113.0/24"],
    ),
  },
];

function blockListOf(...subnets: string[][]): BlockList {
  const list = new BlockList();
  for (const [address = "", prefix] of subnets.flat().map((subnet) => subnet.split("/"))) {
    list.addSubnet(address, Number(prefix), familyOf(address));
  }
  return list;
}

function familyOf(address: string) {
  return address.includes(":") ? "ipv6" : "ipv4";
}

/**
 * The label that is shown instead of a city for a private or reserved address. No service could locate such an address,
 * so it is not sent to any.
 */
export function nonPublicIpLabel(address: string): string | undefined {
  const withoutZone = address.replace(/%.*/, "");
  return NON_PUBLIC_RANGES.find(({ ranges }) => ranges.check(withoutZone, familyOf(withoutZone)))?.label;
}

/** The canonical form of an IP address, so that different spellings compare equal. Empty if the text is no address. */
export function normalizeIpKey(text: string): string {
  const address = normalizeHostInput(text).toLowerCase();
  const family = isIP(address);
  if (family === 0) return "";
  return (family === 6 && URL.parse(`http://[${address}]`)?.hostname.slice(1, -1)) || address;
}
