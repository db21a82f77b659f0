import type { MonitorData, NetworkInterfaceStats } from "../../bridge/records/monitoring.ts";

const VIRTUAL_INTERFACE =
  /^(docker|veth|br-|virbr|vmnet|vnic|cni|flannel|cali|tun|tap|wg|utun|anpi|bridge|nm-|ovs|sit0$)/;

/** The interface to chart: the chosen one, else that of the default route, else the likeliest real one. */
export function selectPreferredNetworkInterface(network: MonitorData["network"], selected = ""): string | undefined {
  const { interfaces, defaultInterface, ratesReady } = network;
  const named = (wanted?: string) => interfaces.find(({ name }) => name === wanted);
  const known = named(selected) ?? named(defaultInterface);
  if (known) return known.name;

  const external = interfaces.filter(({ name }) => name !== "lo");
  const physical = external.filter(({ name }) => !VIRTUAL_INTERFACE.test(name));
  const first = physical[0] ?? external[0] ?? interfaces[0];
  if (selected) return first?.name;
  // The first choice sticks, so it waits until there are rates to choose by.
  if (ratesReady === false) return undefined;
  return (highestTraffic(physical) ?? highestTraffic(external) ?? first)?.name;
}

function highestTraffic(interfaces: NetworkInterfaceStats[]): NetworkInterfaceStats | undefined {
  const traffic = ({ rxRate, txRate }: NetworkInterfaceStats) => rxRate + txRate;
  return interfaces.filter((stats) => traffic(stats) > 0).sort((one, other) => traffic(other) - traffic(one))[0];
}
