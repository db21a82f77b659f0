import { randomBytes } from "node:crypto";
import type { OutgoingHttpHeaders } from "node:http";
import { showHiddenInName } from "../../bridge/visible-text.ts";
import { PAGE_ORIGIN } from "../../desktop/types.ts";
import { getMime } from "./content-types.ts";

/**
 * Runs inside a preview's frame, and shows one image, audio file or video. It tells the parent window when the file has
 * loaded, and its size, or that it cannot be shown.
 */
function showMedia(windowOrigin: string, name: string): void {
  const media = document.querySelector("img, audio, video") as HTMLImageElement | HTMLMediaElement;
  const tell = (message: object) => parent.postMessage(message, windowOrigin);
  const tellShown = () => {
    const { naturalWidth = 0, naturalHeight = 0 } = media as Partial<HTMLImageElement>;
    tell({ kind: "shown", width: naturalWidth, height: naturalHeight });
  };
  for (const event of ["load", "loadedmetadata"]) media.addEventListener(event, tellShown);
  media.addEventListener("error", () => tell({ kind: "failed" }));
  // These keys are shortcuts of the parent window, so they are passed on to it, and the browser must not handle them.
  addEventListener("keydown", (event) => {
    const { key, code, ctrlKey, altKey, shiftKey, metaKey } = event;
    if (!ctrlKey && !altKey && !metaKey && !/^(Escape|F\d+)$/.test(key)) return;
    event.preventDefault();
    tell({ kind: "key", pressed: { key, code, ctrlKey, altKey, shiftKey, metaKey } });
  });
  media.setAttribute("aria-label", name);
  media.src = location.href.replace("/view/", "/stream/");
}

const STYLE = `
  html, body { height: 100%; margin: 0; overflow: hidden; color: gray; font: 12px sans-serif; }
  body { display: flex; align-items: center; justify-content: center; }
  img { max-width: 100%; max-height: 100%; object-fit: scale-down; }
  audio { width: 100%; }
  video { width: 100%; height: 100%; }`;

/** The HTML page that displays a file, or undefined if it is not an image, audio file or video. */
export function mediaPage(remotePath: string): { headers: OutgoingHttpHeaders; body: string } | undefined {
  const [kind = ""] = getMime(remotePath).split("/");
  const element = {
    image: "<img>",
    audio: "<audio controls autoplay></audio>",
    video: "<video controls autoplay></video>",
  }[kind];
  if (!element) return undefined;
  const name = showHiddenInName(remotePath.slice(remotePath.lastIndexOf("/") + 1));
  // "<" is escaped, because "</script>" in a value would end the script.
  const values = [PAGE_ORIGIN, name].map((value) => JSON.stringify(value).replaceAll("<", "\\u003c"));
  const nonce = randomBytes(16).toString("base64");
  const policy = [
    "default-src 'none'",
    "img-src 'self'",
    "media-src 'self'",
    `style-src 'nonce-${nonce}'`,
    `script-src 'nonce-${nonce}'`,
    `frame-ancestors ${PAGE_ORIGIN}`,
  ];
  return {
    headers: {
      "Content-Type": "text/html; charset=utf-8",
      "Content-Security-Policy": policy.join("; "),
      "Referrer-Policy": "no-referrer",
    },
    body: `<!doctype html><style nonce="${nonce}">${STYLE}</style>${element}
<script nonce="${nonce}">(${showMedia})(${values})</script>`,
  };
}
