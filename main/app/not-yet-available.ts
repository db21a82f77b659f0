import type { MessageChannel, RequestChannel } from "../../bridge/catalogue.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import { registerHandle, registerOn } from "../ipc/frame.ts";

interface MissingService {
  name: Record<AppSettings["language"], string>;
  requests: RequestChannel[];
  messages?: MessageChannel[];
}

/** What the pages can ask for and nobody answers yet. Whoever builds a service takes its lines out of here. */
const MISSING_SERVICES: MissingService[] = [
  {
    name: { "zh-CN": "在新窗口中打开标签页", "en-US": "Opening tabs in windows of their own" },
    requests: ["system:open-new-window", "system:fetch-reattach-data", "system:consume-external-tab"],
    messages: ["system:renderer-ready", "system:close-child-by-session"],
  },
];

export function registerMissingServices(readLanguage: () => Promise<AppSettings["language"]>): void {
  for (const { name, requests, messages = [] } of MISSING_SERVICES) {
    const refuse = async (): Promise<never> => {
      const language = await readLanguage();
      throw new Error(
        language === "zh-CN" ? `${name[language]}功能尚未提供` : `${name[language]} is not available yet`,
      );
    };
    for (const channel of requests) registerHandle(channel, refuse);
    for (const channel of messages) registerOn(channel, refuse);
  }
}
