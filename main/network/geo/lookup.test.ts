/*
 * Checks the address lookup from the text a caller passes to the merged record, with a loopback
 * HTTP server answering in place of the three services. A test hands over one answer per service;
 * the server picks it by the index in the path and notes the requested paths in `asked`. `lookUp`
 * bypasses the cache unless told otherwise, because the caches belong to the module and would
 * carry results from one test into the next.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import http from "node:http";
import type { AddressInfo } from "node:net";
import { type TestContext, test } from "node:test";
import { fetchText } from "../../utils/http.ts";
import { geoipLookup, geoipLookupWithFallback } from "./lookup.ts";
import { GEO_SERVICES } from "./services.ts";

const IP = "20.30.40.50";
type Place = [city: string, latitude: number, code?: string];

/**
 * Both operator types are "isp" and the network's country is a lower-case "de", so the merged
 * record is native only if country codes are normalized before they are compared.
 */
const first = ([city, latitude, code = "DE"]: Place, ip = IP) => ({
  ip,
  location: { country: "Germany", country_code: code, city, latitude, longitude: 10 },
  asn: { asn: 64500, org: "Net One", type: "isp", country: "de" },
  company: { name: "Company One", type: "isp" },
});
const second = ([city, latitude, code = "DE"]: Place, ip = IP) => ({
  ...{ ip, country: "德国", country_code: code, city, latitude, longitude: 10 },
  connection: { asn: 64502, isp: "Net Two" },
  timezone: { id: "Europe/Berlin" },
});
const third = ([city, latitude, code = "DE"]: Place, ip = IP) => ({
  ...{ ip, country: "Germany", country_code: code, city, latitude, longitude: 10 },
  ...{ asn: 64503, organization: "Net Three" },
});

/** The three services on loopback. A number is a status, a text is sent as it is. */
async function serve(t: TestContext, answers: unknown[]) {
  const asked: string[] = [];
  const server = http.createServer(({ url = "" }, response) => {
    asked.push(url);
    const answer = answers[Number(url[1])];
    // An error status still carries a well-formed record, so only the check of the status can
    // reject it.
    if (typeof answer === "number") response.writeHead(answer).end(JSON.stringify(first(["Refused", 1])));
    else response.end(typeof answer === "string" ? answer : JSON.stringify(answer));
  });
  t.after(() => server.close());
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  const services = GEO_SERVICES.map((service, index) => ({ ...service, origin: `http://127.0.0.1:${port}/${index}` }));
  // Without the time limit, which a busy machine can miss.
  const fetch: typeof fetchText = (url, options) => fetchText(url, { ...options, timeoutMs: undefined });
  return {
    asked,
    lookUp: (text: string, useCache = false) => geoipLookupWithFallback(text, fetch, { useCache, services }),
    lookUpHop: (text: string) => geoipLookup(text, fetch, { services }),
  };
}

test("the answers of three services make one record", async (t) => {
  const { asked, lookUp } = await serve(t, [first(["One", 50]), second(["Two", 50.1]), third(["Three", 50])]);
  assert.partialDeepStrictEqual(await lookUp(`[${IP}]`), {
    ...{ country: "德国", city: "Two", timezone: "Europe/Berlin", query: IP, isp: "Company One", as: "AS64500" },
    ...{ is_double_isp: true, is_native: true, is_broadcast: false, is_residential: true },
  });
  // The requests run in parallel and may arrive in any order, hence the sort.
  assert.deepEqual(asked.sort(), [`/0/?ip=${IP}`, `/1/${IP}?lang=zh-CN`, `/2/geoip/${IP}`]);
});

const [A, B, C] = ["20.0.0.1", "20.0.0.2", "20.0.0.3"];
// One degree of latitude is about 111 km, and places agree within 100 km: 50 and 50.4 are 44 km
// apart and agree, 50 and 55 do not.
for (const [name, text, answers, expected] of [
  ["two that agree outvote the second", IP, [first(["One", 50]), second(["Two", 55]), third(["Three", 50.4])], "One"],
  ["without agreement the second holds", IP, [first(["One", 45]), second(["Two", 55]), third(["Three", 50])], "Two"],
  ["a border parts near places", IP, [first(["One", 50]), second(["Two", 50, "NL"]), third(["Three", 50])], "One"],
  ["another address does not count", IP, [first(["One", 50]), second(["Two", 50], B), third(["Three", 50])], "One"],
  ["broken services do not count", IP, [429, "<html>", third(["Three", 50])], "Three"],
  ["a huge answer does not count", IP, [{ ...first(["One", 50]), a: "a".repeat(2 ** 20) }, "null", "[]"], undefined],
  ["any spelling of an address counts", "2a00:0::1", [first(["One", 50], "2A00::0:1"), 500, 500], "One"],
  [
    "the own address goes by majority",
    "",
    [first(["One", 1], A), second(["Two", 1], B), third(["Three", 1], A)],
    "One",
  ],
  ["a split goes to the second", "*", [first(["One", 1], A), second(["Two", 1], B), third(["Three", 1], C)], "Two"],
] as const) {
  test(name, async (t) => assert.equal((await (await serve(t, [...answers])).lookUp(text))?.city, expected));
}

test("an address that is not public is told to nobody", async (t) => {
  const { asked, lookUp } = await serve(t, [500, 500, 500]);
  for (const ip of ["10.1.2.3", "172.31.0.1", "100.127.255.255", "::1", "fe80::1%eth0", "::ffff:c0a8:101"]) {
    assert.equal((await lookUp(ip))?.city, "局域网", ip);
  }
  for (const ip of ["0.1.2.3", "224.0.0.1", "255.255.255.255", "198.19.0.1", "2001:db8::1", "ff02::1"]) {
    assert.equal((await lookUp(ip))?.city, "保留地址", ip);
  }
  assert.equal(await lookUp("example"), null);
  assert.deepEqual(asked, []);
  for (const ip of ["172.32.0.1", "100.128.0.1"]) assert.equal(await lookUp(ip), null, ip);
});

test("a result is cached for five minutes, and for half a minute when a service was missing", async (t) => {
  // Only the clock that the cache reads is mocked, so the real network timers keep running.
  t.mock.timers.enable({ apis: ["Date"] });
  const answers: unknown[] = [first(["One", 50]), second(["Two", 50]), 503];
  const { asked, lookUp, lookUpHop } = await serve(t, answers);
  const requestsAfter = async (delayMs: number) => {
    t.mock.timers.tick(delayMs);
    await lookUp(IP, true);
    return asked.splice(0).length;
  };
  assert.deepEqual([await requestsAfter(0), await requestsAfter(29_999)], [3, 0]);
  answers[2] = third(["Three", 50]);
  // The degraded entry ends exactly at 30,000 ms, since an entry must expire later than now to
  // count. The complete one stored then lasts 299,999 ms and is gone 1 ms later.
  assert.deepEqual([await requestsAfter(1), await requestsAfter(299_999), await requestsAfter(1)], [3, 0, 3]);
  assert.deepEqual(await lookUpHop(IP), { country: "德国", city: "Two", org: "Company One", as: "AS64500" });
});
