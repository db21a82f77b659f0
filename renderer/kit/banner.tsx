import { CircleAlert, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import "./banner.css";

interface BannerProps {
  tone: "error" | "warning";
  role?: "alert" | "status";
  children: ReactNode;
}

/** Says what is wrong with a form or a section as a whole. */
export function Banner({ tone, role = tone === "error" ? "alert" : "status", children }: BannerProps) {
  const Icon = tone === "error" ? CircleAlert : TriangleAlert;
  return (
    <p className={`ui-banner is-${tone}`} role={role}>
      <Icon aria-hidden="true" />
      {children}
    </p>
  );
}
