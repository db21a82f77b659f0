import { create } from "zustand";
import type { ServiceInfo } from "../../bridge/records/services.ts";

/** What this build can reach. Until the core has said so, nothing is ruled out. */
export const useServiceStore = create<ServiceInfo>(() => ({
  hasUpdateService: true,
  hasFeedbackService: true,
  website: "",
}));
