import { type Question, TextAnalysis, type TextOptions } from "./text-analysis.ts";

/** The first message brings the text. Once its language is loaded, each question takes only as long as parsing does. */
async function start({ data }: MessageEvent<TextOptions>): Promise<void> {
  const analysis = await TextAnalysis.create(data);
  addEventListener("message", ({ data }: MessageEvent<Question>) => postMessage(analysis.answer(data)));
  postMessage("ready");
}

addEventListener("message", start, { once: true });
