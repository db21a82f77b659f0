/*
 * Reduces the answers of the services to one record. Answers about another address are first
 * replaced by null, then the location is taken whole from one service, while operator names are
 * filled in from whichever service knows them. Positions carry meaning throughout: the second
 * entry has a special role in both votes, so an unusable answer must stay in the list as null and
 * not be removed.
 */
import type { GeoLookupResult } from "../../../bridge/records/monitoring.ts";
import { normalizeIpKey } from "./addresses.ts";
import { normalizeCountryCode } from "./services.ts";

/** The result of each service, in the order of `GEO_SERVICES`; null for a service without a usable answer. */
type ServiceRecords = readonly (GeoLookupResult | null)[];

const EARTH_RADIUS_KM = 6371;
/**
 * Slightly less than one degree of latitude.
 */
const SAME_PLACE_KM = 100;

/** Drops results for another address. Without `address`, the address that most services report is expected. */
export function keepMatchingResponses(records: ServiceRecords, address?: string): ServiceRecords {
  // Both sides go through `normalizeIpKey`, so 2A00::0:1 in an answer matches 2a00:0::1 in the
  // request.
  const expected = address === undefined ? mostReportedKey(records) : normalizeIpKey(address);
  return records.map((record) => (record && normalizeIpKey(record.query) === expected ? record : null));
}

function mostReportedKey([first, second, third]: ServiceRecords): string {
  // The second service comes first so that it wins when no address is reported twice. For A, B, A
  // the keys are B, A, A, and A is the first that occurs again; for A, B, C the result is B.
  const keys = [second, first, third].map((record) => normalizeIpKey(record?.query ?? "")).filter(Boolean);
  return keys.find((key, index) => keys.includes(key, index + 1)) ?? keys[0] ?? "";
}

export function mergeGeo(records: ServiceRecords): GeoLookupResult | null {
  const base = records.find(Boolean);
  const location = selectLocation(records);
  if (!base || !location) return null;
  // An empty text counts as unknown, so each field falls through to the next service separately.
  const firstKnown = (field: "isp" | "org" | "as" | "asname") => records.find((it) => it?.[field])?.[field] ?? "";
  const { country, countryCode, regionName, city, zip, timezone, lat, lon, query } = location;

  // Only the first service's parser fills these types. If its answer is missing, they are empty
  // and this is false.
  const isDoubleIsp = base.asn_type === "isp" && base.company_type === "isp";
  const [placeCountry, asCountry] = [countryCode, base.asn_country].map(normalizeCountryCode);
  // Null means undecided: either the operator is not a double ISP, or one of the countries is
  // unknown.
  const isNative = isDoubleIsp && placeCountry && asCountry ? placeCountry === asCountry : null;
  return {
    ...base,
    ...{ country, countryCode, regionName, city, zip, timezone, lat, lon, query },
    isp: firstKnown("isp"),
    org: firstKnown("org"),
    as: firstKnown("as"),
    asname: firstKnown("asname"),
    is_double_isp: isDoubleIsp,
    is_native: isNative,
    is_broadcast: isNative === null ? null : !isNative,
    is_residential: isDoubleIsp && !(base.mobile || base.is_vpn || base.proxy || base.is_tor),
  };
}

/** Prefers the second service, whose place names are Chinese, unless the two others agree on a different location. */
function selectLocation([first, second, third]: ServiceRecords): GeoLookupResult | null | undefined {
  if (!second) return first ?? third;
  if (!first || !third) return second;
  // With latitudes 50, 55 and 50.4, the first and third are 44 km apart and the second is over 500
  // km from both, so the first is used. Agreement with just one of them is enough for the second
  // to hold.
  const isOutvoted = locationsAgree(first, third) && !locationsAgree(second, first) && !locationsAgree(second, third);
  return isOutvoted ? first : second;
}

function locationsAgree(one: GeoLookupResult, other: GeoLookupResult): boolean {
  const [oneCountry, otherCountry] = [one.countryCode, other.countryCode].map(normalizeCountryCode);
  // Different countries decide at once, even for equal coordinates. An unknown country decides
  // nothing.
  if (oneCountry && otherCountry && oneCountry !== otherCountry) return false;
  if (hasCoordinates(one) && hasCoordinates(other)) return distanceKm(one, other) <= SAME_PLACE_KM;
  const [oneCity, otherCity] = [one, other].map(({ city }) => city.trim().toLowerCase());
  return oneCity !== "" && oneCity === otherCity;
}

/**
 * The parsers store 0, 0 when coordinates are missing, so that pair counts as unknown; a single
 * zero is valid.
 */
const hasCoordinates = ({ lat, lon }: GeoLookupResult) =>
  Number.isFinite(lat) && Number.isFinite(lon) && (lat !== 0 || lon !== 0);

/** The haversine formula. */
function distanceKm(one: GeoLookupResult, other: GeoLookupResult): number {
  const radians = (degrees: number) => (degrees * Math.PI) / 180;
  const haversine = (degrees: number) => Math.sin(radians(degrees) / 2) ** 2;
  // Longitudes on both sides of the 180° line need no special case: a difference of 359° gives the
  // same share as 1°.
  const share =
    haversine(other.lat - one.lat) +
    Math.cos(radians(one.lat)) * Math.cos(radians(other.lat)) * haversine(other.lon - one.lon);
  return EARTH_RADIUS_KM * 2 * Math.atan2(Math.sqrt(share), Math.sqrt(1 - share));
}
