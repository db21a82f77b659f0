import type { FeedbackInput, FeedbackResult } from "../../bridge/records/services.ts";
import { installation } from "../../desktop/installation.ts";
import { reloadSystemProxy } from "../utils/http.ts";
import { messageOf } from "../utils/logs.ts";
import { parseJsonObject } from "../utils/read-json.ts";
import { postJson, serviceEndpoint } from "./service.ts";

/** Sends the user's feedback to the service. A failure is returned, not thrown. */
export async function submitFeedback(input: FeedbackInput): Promise<FeedbackResult> {
  const endpoint = serviceEndpoint("feedback");
  if (!endpoint) return { ok: false, error: "此版本未设置反馈服务" };
  const submission = {
    category: input.category,
    content: input.content,
    system_info: input.system_info ?? `${installation.version} · ${process.platform} ${process.arch}`,
    contact: input.contact ?? "",
    company: "", // a hidden field that only bots fill in; the service discards such submissions
  };
  try {
    reloadSystemProxy();
    const { status, body } = await postJson(endpoint, submission);
    const { ok, id, error } = parseJsonObject(body) ?? {};
    if (status < 200 || status > 299 || ok !== true) return { ok: false, error: String(error ?? `HTTP ${status}`) };
    return typeof id === "string" || typeof id === "number" ? { ok: true, id } : { ok: true };
  } catch (error) {
    return { ok: false, error: messageOf(error) || "网络错误" };
  }
}
