import { normalizeHostInput } from "../../../bridge/hosts.ts";
import type { GeoBasicResult, GeoLookupResult } from "../../../bridge/records/monitoring.ts";
import type { fetchText } from "../../utils/http.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { isLookupTarget, isOwnAddress, nonPublicIpLabel } from "./addresses.ts";
import { ExpiringCache } from "./expiring-cache.ts";
import { keepMatchingResponses, mergeGeo } from "./merge.ts";
import { EMPTY_FULL, GEO_SERVICES, type GeoService, record } from "./services.ts";

const REQUEST_TIMEOUT_MS = 5000;
const RESPONSE_LIMIT = 1024 * 1024;
const COMPLETE_CACHE_TTL = 5 * 60_000;
/** For a result that lacks the answer of a service. It expires soon, because the service may be available again. */
const DEGRADED_CACHE_TTL = 30_000;
const BASIC_CACHE_TTL = 60_000;

const fullCache = new ExpiringCache<GeoLookupResult>();
const basicCache = new ExpiringCache<GeoBasicResult>();

interface LookupOptions {
  useCache?: boolean;
  services?: readonly GeoService[];
}

/**
 * Combines what the services report about the location and operator of an address. Never fails: gives null if none of
 * them knows the address.
 */
export async function geoipLookupWithFallback(
  text: string,
  fetch: typeof fetchText,
  { useCache = true, services = GEO_SERVICES }: LookupOptions = {},
): Promise<GeoLookupResult | null> {
  const normalized = normalizeHostInput(text);
  if (!isLookupTarget(normalized)) return null;
  const address = isOwnAddress(normalized) ? undefined : normalized;
  const label = address && nonPublicIpLabel(address);
  if (label) return { ...EMPTY_FULL, city: label, query: normalized };

  const cacheKey = useCache ? address : undefined;
  const cached = cacheKey && fullCache.get(cacheKey);
  if (cached) return cached;

  const answers = await Promise.all(services.map((service) => askService(service, address, fetch)));
  const records = keepMatchingResponses(answers, address);
  const result = mergeGeo(records);
  if (result && cacheKey) {
    fullCache.set(cacheKey, result, records.every(Boolean) ? COMPLETE_CACHE_TTL : DEGRADED_CACHE_TTL);
  }
  return result;
}

/** Looks up the short form of the location, which is shown beside a traceroute hop. */
export async function geoipLookup(
  text: string,
  fetch: typeof fetchText,
  options: LookupOptions = {},
): Promise<GeoBasicResult | null> {
  const { useCache = true } = options;
  const address = text.trim();
  const cached = useCache && basicCache.get(address);
  if (cached) return cached;
  const full = await geoipLookupWithFallback(address, fetch, options);
  if (!full) return null;
  const basic = { country: full.country, city: full.city, org: full.org || full.isp, as: full.as };
  if (useCache) basicCache.set(address, basic, BASIC_CACHE_TTL);
  return basic;
}

async function askService(service: GeoService, address: string | undefined, fetch: typeof fetchText) {
  try {
    const { status, body } = await fetch(service.origin + service.pathFor(encodeURIComponent(address ?? "")), {
      // Some services reject requests without a User-Agent.
      headers: { Accept: "application/json", "User-Agent": "Zyravik" },
      timeoutMs: REQUEST_TIMEOUT_MS,
      maxBytes: RESPONSE_LIMIT,
    });
    if (status < 200 || status > 299) throw new Error(`GeoIP HTTP ${status}`);
    return service.parse(record(JSON.parse(body)));
  } catch (error) {
    debugLog("geoip", `${service.origin}: ${messageOf(error)}`);
    return null;
  }
}
