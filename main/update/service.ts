import path from "node:path";
import { installation } from "../../desktop/installation.ts";
import { fetchWithSystemProxy, type HttpResponse } from "../utils/http.ts";
import { developmentVariable } from "../utils/places.ts";
import { readJsonObject } from "../utils/read-json.ts";
import { SECURITY_FILES } from "./program-layout.ts";

export const securityFilePath = (file: keyof typeof SECURITY_FILES): string =>
  path.join(installation.resourcesDirectory, "security", SECURITY_FILES[file]);

/** The addresses are set when the program is packaged. A build without them sends nothing. */
function readAddress(name: "serviceUrl" | "website"): string {
  const address = readJsonObject(securityFilePath("service"))?.[name];
  return typeof address === "string" ? address : "";
}

export const officialWebsite = (): string => readAddress("website");

/** The address of a service endpoint, or an empty string if the build has no service. */
export function serviceEndpoint(name: "latest" | "install-event" | "feedback"): string {
  const serviceUrl = readAddress("serviceUrl").replace(/\/$/, "");
  return serviceUrl && `${serviceUrl}/api/${name}`;
}

export const resolveUpdateUrl = (): string => developmentVariable("ZYRAVIK_UPDATE_URL") ?? serviceEndpoint("latest");

export function postJson(endpoint: string, value: object, timeoutMs?: number): Promise<HttpResponse<string>> {
  const headers = { "Content-Type": "application/json" };
  return fetchWithSystemProxy(endpoint, { method: "POST", headers, body: JSON.stringify(value), timeoutMs });
}
