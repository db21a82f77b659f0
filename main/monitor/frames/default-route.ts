import { fieldsOf } from "../fields.ts";

const ROUTE_IS_UP = 0x1;

interface Route {
  iface: string;
  metric: number;
}

/** The interface of the default route, from /proc/net/route or else /proc/net/ipv6_route. */
export function parseDefaultRouteInterface(ipv4Table: string, ipv6Table: string): string | undefined {
  return selectLowestMetric(ipv4DefaultRoutes(ipv4Table)) ?? selectLowestMetric(ipv6DefaultRoutes(ipv6Table));
}

function ipv4DefaultRoutes(table: string): Route[] {
  return table.split("\n").flatMap((line) => {
    const [iface = "", destination, , flags = "", , , metric = "", mask] = fieldsOf(line);
    const isDefault = destination === "00000000" && mask === "00000000";
    return isDefault && isUp(flags) ? { iface, metric: metricOf(metric, 10) } : [];
  });
}

function ipv6DefaultRoutes(table: string): Route[] {
  return table.split("\n").flatMap((line) => {
    const [destination = "", prefixLength = "", , , , metric = "", , , flags = "", iface] = fieldsOf(line);
    const isDefault = /^0{32}$/.test(destination) && Number.parseInt(prefixLength, 16) === 0;
    return iface && isDefault && isUp(flags) ? { iface, metric: metricOf(metric, 16) } : [];
  });
}

const isUp = (flags: string): boolean => (Number.parseInt(flags, 16) & ROUTE_IS_UP) !== 0;

function metricOf(field: string, radix: number): number {
  const metric = Number.parseInt(field, radix);
  return Number.isNaN(metric) ? Number.MAX_SAFE_INTEGER : metric;
}

const selectLowestMetric = (routes: Route[]): string | undefined =>
  routes.sort((one, other) => one.metric - other.metric)[0]?.iface;
