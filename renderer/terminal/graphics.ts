/** What draws in this window, for the log: a slow terminal is often one without a graphics adapter. */
export function describeGraphics(): string {
  try {
    const canvas = document.createElement("canvas");
    const webgl2 = canvas.getContext("webgl2");
    const context = webgl2 ?? canvas.getContext("webgl");
    if (!context) return "WebGL: unavailable";
    const info = context.getExtension("WEBGL_debug_renderer_info");
    const adapter = info && context.getParameter(info.UNMASKED_RENDERER_WEBGL);
    context.getExtension("WEBGL_lose_context")?.loseContext();
    return `${webgl2 ? "WebGL2" : "WebGL1"}: ${adapter || "available"}`;
  } catch {
    return "WebGL: detection failed";
  }
}
