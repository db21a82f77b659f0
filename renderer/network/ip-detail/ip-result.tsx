import { TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import type { GeoLookupResult, LocalPingResult } from "../../../bridge/records/monitoring.ts";
import { Button } from "../../kit/button.tsx";
import { IpQuickActions } from "../../kit/ip-quick-actions.tsx";
import { openDialog } from "../../state/open-dialog.ts";
import { currentLanguage, useText } from "../../texts/index.ts";
import { copyAddress } from "../copy-address.ts";
import { latencyTone } from "../latency-tone.ts";
import { cityText, classifyIpType, isNonPublic, operatorText } from "./describe-address.ts";
import { IpTypeTag, OrganizationTag } from "./tags.tsx";
import { formatTimezone } from "./time-zones.ts";
import type { IpLookup } from "./use-ip-lookup.ts";

export function IpResult({ address, geo, ping }: IpLookup) {
  const t = useText();
  const openPingTrace = (pingInitialTab: "ping" | "trace") =>
    openDialog("ping-monitor", { pingTarget: address, pingInitialTab, pingAutoStart: true });
  return (
    <dl className="ip-detail__result">
      <Row label={t("ipDetail.ipAddress")}>
        <Button
          unstyled
          className="network-address"
          tooltip={t("ipDetail.clickToCopyIp")}
          onClick={() => void copyAddress(address, "ipDetail")}
        >
          {address}
        </Button>
        <IpQuickActions onPing={() => openPingTrace("ping")} onTrace={() => openPingTrace("trace")} />
      </Row>
      {geo ? (
        <GeoRows geo={geo} />
      ) : (
        <dd className="ip-detail__failure" role="alert">
          <TriangleAlert aria-hidden="true" />
          {t("ipDetail.lookupFailed")}
        </dd>
      )}
      <Row label={t("ipDetail.pingLatency")}>
        <PingText ping={ping} />
      </Row>
    </dl>
  );
}

function GeoRows({ geo }: { geo: GeoLookupResult }) {
  const t = useText();
  const { country, countryCode, regionName, city, lat, lon, asname, timezone } = geo;
  const types = classifyIpType(geo);
  return (
    <>
      <InfoRow
        label={t("ipDetail.countryRegion")}
        value={country && countryCode ? `${country} (${countryCode})` : country}
      />
      {regionName && regionName !== city && <InfoRow label={t("ipDetail.region")} value={regionName} />}
      <InfoRow label={t("ipDetail.city")} value={cityText(city)} />
      {lat !== 0 && lon !== 0 && <InfoRow label={t("ipDetail.coordinates")} value={`${lat}, ${lon}`} />}
      <InfoRow label={t("ipDetail.isp")} value={operatorText(geo)} />
      {geo.as && <InfoRow label="ASN" value={/AS\d+/.exec(geo.as)?.[0] ?? geo.as} />}
      {asname && <InfoRow label={t("ipDetail.asnOwner")} value={asname} organizationType={geo.asn_type} />}
      <InfoRow label={t("ipDetail.company")} value={geo.company_name || geo.isp} organizationType={geo.company_type} />
      {!isNonPublic(city) && (
        <Row label={t("ipDetail.ipType")}>
          <span className="ip-detail__tags">
            {types.length > 0 ? types.map((type) => <IpTypeTag key={type} type={type} />) : "-"}
          </span>
        </Row>
      )}
      {timezone && <InfoRow label={t("ipDetail.timezone")} value={formatTimezone(timezone, currentLanguage())} />}
    </>
  );
}

function PingText({ ping }: { ping: LocalPingResult | undefined }) {
  const t = useText();
  if (!ping) return <span data-latency-tone="off">{t("ipDetail.pingChecking")}</span>;
  const { latency, missingProgram: program, failure } = ping;
  if (latency >= 0) return <span data-latency-tone={latencyTone(latency)}>{Math.round(latency)} ms</span>;
  const notSent = program ? t("pingMonitor.programMissing", { program }) : failure;
  return (
    <span data-latency-tone="red">
      {notSent === undefined ? t("ipDetail.timeout") : notSent || t("pingMonitor.failed")}
    </span>
  );
}

function InfoRow({ label, value, organizationType }: { label: string; value: string; organizationType?: string }) {
  return (
    <Row label={label}>
      {organizationType && <OrganizationTag type={organizationType} />}
      <span className="ip-detail__value" data-tooltip={value || undefined}>
        {value || "-"}
      </span>
    </Row>
  );
}

function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <>
      <dt>{label}</dt>
      <dd>{children}</dd>
    </>
  );
}
