/*
 * Describes how each lookup service is asked and turns its answer into the common record. The
 * caller joins `origin` and `pathFor`, passes the decoded JSON through `record`, and hands it to
 * `parse`. The parsers start from `EMPTY_FULL` and read fields through `text`, so a missing or
 * oddly typed field becomes an empty value and does not throw. The order of the services matters,
 * because merging addresses them by position.
 */
import type { GeoLookupResult } from "../../../bridge/records/monitoring.ts";

export interface GeoService {
  /**
   * Joined directly with the path, which starts with a slash, so it must not end with one.
   */
  origin: string;
  /** `address` is percent-encoded. If it is empty, the service looks up the caller's own address. */
  pathFor(address: string): string;
  /**
   * Gives null if the answer names no address, because it could not be matched with the address
   * that was asked for.
   */
  parse(answer: Answer): GeoLookupResult | null;
}

/** The JSON object that a service returned. Any field may be missing or have any type. */
export type Answer = Record<string, unknown>;

/** The services that receive looked-up addresses, in order of precedence. The README lists them too. */
export const GEO_SERVICES: readonly GeoService[] = [
  { origin: "https://api.ipapi.is", pathFor: (ip) => (ip ? `/?ip=${ip}` : "/"), parse: parseGeoService1 },
  { origin: "https://ipwho.is", pathFor: (ip) => `/${ip}?lang=zh-CN`, parse: parseGeoService2 },
  { origin: "https://api.ip.sb", pathFor: (ip) => (ip ? `/geoip/${ip}` : "/geoip"), parse: parseGeoService3 },
];

/**
 * Spread into a new object for each result. Its empty values mean "unknown" to the merge: "" lets
 * another service fill in an operator name, and 0, 0 is not taken for a place.
 */
export const EMPTY_FULL: Readonly<GeoLookupResult> = {
  country: "",
  countryCode: "",
  regionName: "",
  city: "",
  zip: "",
  lat: 0,
  lon: 0,
  timezone: "",
  isp: "",
  org: "",
  as: "",
  asname: "",
  reverse: "",
  mobile: false,
  proxy: false,
  hosting: false,
  query: "",
  is_datacenter: false,
  is_vpn: false,
  is_tor: false,
  company_name: "",
  company_type: "",
  company_domain: "",
  asn_type: "",
  asn_domain: "",
  asn_country: "",
  is_native: null,
  is_broadcast: null,
  is_double_isp: false,
  is_residential: false,
};

function parseGeoService1(answer: Answer): GeoLookupResult | null {
  if (answer.error || !text(answer.ip)) return null;
  // A missing section becomes an empty object, so the reads below give undefined and do not throw.
  const [location, asn, company] = [record(answer.location), record(answer.asn), record(answer.company)];
  // The company that uses the address goes before the network's owner: "Company One" wins over
  // "Net One".
  const operator = text(company.name) || text(asn.org);
  return {
    ...EMPTY_FULL,
    ...fixRegion(location.country, location.country_code, location.state),
    ...placeOf(location),
    zip: text(location.zip),
    timezone: text(location.timezone),
    isp: operator,
    org: operator,
    as: asLabel(asn.asn),
    asname: text(asn.org),
    mobile: Boolean(answer.is_mobile),
    proxy: Boolean(answer.is_proxy),
    hosting: Boolean(answer.is_datacenter),
    query: text(answer.ip),
    is_datacenter: Boolean(answer.is_datacenter),
    is_vpn: Boolean(answer.is_vpn),
    is_tor: Boolean(answer.is_tor),
    company_name: text(company.name),
    company_type: text(company.type),
    company_domain: text(company.domain),
    asn_type: text(asn.type),
    asn_domain: text(asn.domain),
    asn_country: normalizeCountryCode(text(asn.country)),
  };
}

function parseGeoService2(answer: Answer): GeoLookupResult | null {
  // Only an explicit false is a refusal; an answer without the field is accepted if it names an
  // address.
  if (answer.success === false || !text(answer.ip)) return null;
  const connection = record(answer.connection);
  // The types of the company and network stay empty here, so a merge based on this record never
  // reports a double ISP.
  return {
    ...EMPTY_FULL,
    ...fixRegion(answer.country, answer.country_code, answer.region),
    ...placeOf(answer),
    zip: text(answer.postal),
    timezone: text(record(answer.timezone).id),
    isp: text(connection.isp),
    org: text(connection.org),
    as: asLabel(connection.asn),
    asname: text(connection.org),
    query: text(answer.ip),
  };
}

function parseGeoService3(answer: Answer): GeoLookupResult | null {
  if (!text(answer.ip)) return null;
  // Each name stands in for the other: an answer with only the organization "Net Three" gets it as
  // `isp`, `org` and `asname`.
  const [organization, asOrganization] = [text(answer.organization), text(answer.asn_organization)];
  return {
    ...EMPTY_FULL,
    ...fixRegion(answer.country, answer.country_code, answer.region),
    ...placeOf(answer),
    timezone: text(answer.timezone),
    as: typeof answer.asn === "string" ? answer.asn : asLabel(answer.asn),
    isp: text(answer.isp) || organization,
    org: organization || asOrganization,
    asname: asOrganization || organization,
    query: text(answer.ip),
    company_name: organization,
  };
}

const REGIONS_UNDER_CN = new Map([
  ["HK", "香港"],
  ["MO", "澳门"],
  ["TW", "台湾"],
]);

/**
 * For the code "HK" the result is 中国, "CN" and 香港, and the country and region that the service
 * sent are dropped.
 */
function fixRegion(country: unknown, code: unknown, region: unknown) {
  const regionName = REGIONS_UNDER_CN.get(text(code));
  if (regionName) return { country: "中国", countryCode: "CN", regionName };
  return { country: text(country), countryCode: text(code), regionName: text(region) };
}

/**
 * For comparing codes from different sources: " de " gives "DE", and "HK" gives "CN", which equals
 * the code that `fixRegion` stores for such a place.
 */
export function normalizeCountryCode(code: string): string {
  const normalized = code.trim().toUpperCase();
  return REGIONS_UNDER_CN.has(normalized) ? "CN" : normalized;
}

/**
 * Takes 52.5 as well as "52.5". Text that is no number gives NaN, which becomes 0.
 */
const placeOf = ({ city, latitude, longitude }: Answer) => ({
  city: text(city),
  lat: Number(text(latitude)) || 0,
  lon: Number(text(longitude)) || 0,
});

/**
 * 64500 gives "AS64500", and 0 or a missing number gives "". A text that already has the prefix
 * would get a second one, so the third parser keeps texts as they are.
 */
const asLabel = (number: unknown) => (text(number) ? `AS${text(number)}` : "");
/**
 * Zero, NaN, booleans and objects give "", like a missing value.
 */
const text = (value: unknown) => (value && (typeof value === "string" || typeof value === "number") ? `${value}` : "");
/**
 * An array passes too, but lacks the named fields, so the parsers reject it for having no address.
 */
export const record = (value: unknown): Answer => (typeof value === "object" && value ? (value as Answer) : {});
