import type { CSSProperties } from "react";
import { useText } from "../../texts/index.ts";
import type { classifyIpType } from "./describe-address.ts";

type IpType = ReturnType<typeof classifyIpType>[number];

const TAG_COLORS: Record<IpType, string> = {
  mobile: "#2196f3",
  residential: "#4caf50",
  idc: "#ff9800",
  business: "#2196f3",
  education: "#00acc1",
  government: "#607d8b",
  banking: "#3f51b5",
  isp: "#009688",
  dualIsp: "#4caf50",
  vpn: "#f44336",
  proxy: "#f44336",
  tor: "#9c27b0",
  native: "#009688",
  broadcast: "#ff9800",
};

export function IpTypeTag({ type }: { type: IpType }) {
  const t = useText();
  return <Tag color={TAG_COLORS[type]} label={t(`ipTypeTag.${type}`)} />;
}

/** Draws nothing for a type that has no tag. */
export function OrganizationTag({ type }: { type: string }) {
  const t = useText();
  const tag = new Map([
    ["hosting", { label: "IDC", color: TAG_COLORS.idc }],
    ["isp", { label: "ISP", color: TAG_COLORS.dualIsp }],
    ["business", { label: t("ipDetail.typeBusiness"), color: TAG_COLORS.business }],
    ["education", { label: t("ipDetail.typeEducation"), color: TAG_COLORS.education }],
    ["government", { label: t("ipDetail.typeGovernment"), color: TAG_COLORS.government }],
    ["banking", { label: t("ipDetail.typeBanking"), color: TAG_COLORS.banking }],
  ]).get(type);
  return tag && <Tag {...tag} />;
}

function Tag({ color, label }: { color: string; label: string }) {
  return (
    <span className="ip-detail__tag" style={{ "--tag-color": color } as CSSProperties}>
      {label}
    </span>
  );
}
