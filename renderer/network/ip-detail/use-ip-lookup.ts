import { useEffect, useEffectEvent, useRef, useState } from "react";
import type { GeoLookupResult, LocalPingResult } from "../../../bridge/records/monitoring.ts";
import { notify } from "../../state/notify.ts";
import { logFailure } from "../../state/page-log.ts";
import { t } from "../../texts/index.ts";
import { pingOnce } from "../ping-once.ts";
import { findAddress } from "./find-address.ts";

export interface IpLookup {
  /** Empty before the first search, and until the own address is known. */
  address: string;
  isLoading?: boolean;
  /** Null when the lookup has failed. */
  geo?: GeoLookupResult | null;
  ping?: LocalPingResult;
}

/** The search field's text and what was found. Only the newest search changes either. */
export function useIpLookup(initialText: string) {
  const [initialAddress] = useState(() => findAddress(initialText));
  const [input, setInput] = useState(initialAddress);
  const [lookup, setLookup] = useState<IpLookup>({ address: initialAddress, isLoading: initialAddress !== "" });
  const newestRequest = useRef(0);

  /** The function returned tells whether the request is still the newest. */
  function begin(address: string): () => boolean {
    const request = ++newestRequest.current;
    setInput(address);
    setLookup({ address, isLoading: true });
    return () => request === newestRequest.current;
  }

  async function search(text: string): Promise<void> {
    const address = findAddress(text);
    if (!address) return void notify("error", t("ipDetail.invalidIp"));
    const isNewest = begin(address);
    const [geo, ping] = await Promise.all([locate(address), pingOnce(address)]);
    if (isNewest()) setLookup({ address, geo, ping });
  }

  async function detectMyIp(): Promise<void> {
    const isNewest = begin("");
    const geo = await locate("");
    if (!isNewest()) return;
    if (!geo?.query) {
      setLookup({ address: "", geo: null });
      return void notify("error", t("ipDetail.lookupFailed"));
    }
    const address = geo.query;
    setInput(address);
    setLookup({ address, geo });
    const ping = await pingOnce(address);
    if (isNewest()) setLookup({ address, geo, ping });
  }

  const searchInitialAddress = useEffectEvent(() => initialAddress && search(initialAddress));
  useEffect(() => {
    void searchInitialAddress();
    return () => void newestRequest.current++;
  }, []);
  return { input, setInput, lookup, search, detectMyIp };
}

const locate = (address: string) =>
  window.zyravik.system.geoipLookup(address).catch((error) => {
    logFailure("geoip", error);
    return null;
  });
