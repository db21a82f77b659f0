import { LOCAL_NETWORK_LABEL, RESERVED_ADDRESS_LABEL } from "../../../bridge/records/geo-labels.ts";
import type { GeoLookupResult } from "../../../bridge/records/monitoring.ts";
import { t } from "../../texts/index.ts";

export const isNonPublic = (city: string): boolean => city === LOCAL_NETWORK_LABEL || city === RESERVED_ADDRESS_LABEL;

/** The core's own labels are shown in the user's language. */
export function cityText(city: string): string {
  if (!isNonPublic(city)) return city;
  return t(city === LOCAL_NETWORK_LABEL ? "ipDetail.localNetwork" : "ipDetail.reservedAddress");
}

/** The operator's name, after that of the cloud or carrier that it belongs to. */
export function operatorText({ company_name, org }: GeoLookupResult): string {
  const name = company_name || org;
  const key = getCloudKey(name);
  return key ? `${t(`cloudProvider.${key}`)} · ${name}` : name;
}

const getCloudKey = (name: string) => CLOUD_KEYS.find(([part]) => name.toLowerCase().includes(part))?.[1];

const CLOUD_KEYS = [
  ["tencent", "tencent"],
  ["alibaba", "alibaba"],
  ["aliyun", "alibaba"],
  ["huawei", "huawei"],
  ["baidu", "baidu"],
  ["jdcloud", "jdcloud"],
  ["ksyun", "ksyun"],
  ["ucloud", "ucloud"],
  ["amazon", "amazon"],
  ["aws", "amazon"],
  ["microsoft", "microsoft"],
  ["azure", "microsoft"],
  ["google", "google"],
  ["oracle", "oracle"],
  ["ibm", "ibm"],
  ["china mobile", "chinaMobile"],
  ["china telecom", "chinaTelecom"],
  ["china unicom", "chinaUnicom"],
  ["cernet", "cernet"],
] as const;

const TAGGED_ORGANIZATION_TYPES = ["business", "education", "government", "banking", "isp"] as const;

/** The kind of network first, then what else is known of the address. */
export function classifyIpType(geo: GeoLookupResult) {
  const tags = [
    networkKindOf(geo),
    geo.is_double_isp && "dualIsp",
    geo.is_vpn && "vpn",
    geo.proxy && "proxy",
    geo.is_tor && "tor",
    geo.is_native ? "native" : geo.is_broadcast && "broadcast",
  ] as const;
  return tags.filter((tag) => typeof tag === "string");
}

function networkKindOf(geo: GeoLookupResult) {
  const organizationType = geo.asn_type || geo.company_type;
  if (geo.mobile) return "mobile";
  if (geo.is_residential) return "residential";
  if (geo.is_datacenter || geo.hosting || organizationType === "hosting") return "idc";
  return TAGGED_ORGANIZATION_TYPES.find((type) => type === organizationType);
}
