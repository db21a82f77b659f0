import { randomBytes } from "node:crypto";
import type { OutgoingHttpHeaders } from "node:http";
import { showHiddenInName } from "../../bridge/visible-text.ts";
import { PAGE_ORIGIN } from "../../desktop/types.ts";
import { getMime } from "./content-types.ts";

/**
 * What a preview's frame shows: one picture, sound or film. It runs in the frame, and tells the window around it when
 * the file is there, and how large it is.
 */
function showMedia(windowOrigin: string, name: string): void {
  const media = document.querySelector("img, audio, video") as HTMLImageElement | HTMLMediaElement;
  const tell = (message: object) => parent.postMessage(message, windowOrigin);
  const tellShown = () => {
    const { naturalWidth = 0, naturalHeight = 0 } = media as Partial<HTMLImageElement>;
    tell({ kind: "shown", width: naturalWidth, height: naturalHeight });
  };
  for (const event of ["load", "loadedmetadata", "error"]) media.addEventListener(event, tellShown);
  // The window has its own use for these keys, and the browser must have none.
  addEventListener("keydown", (event) => {
    const { key, code, ctrlKey, altKey, shiftKey, metaKey } = event;
    if (!ctrlKey && !altKey && !metaKey && !/^(Escape|F\d+)$/.test(key)) return;
    event.preventDefault();
    tell({ kind: "key", pressed: { key, code, ctrlKey, altKey, shiftKey, metaKey } });
  });
  media.setAttribute("alt", name); // Shown in place of a picture that cannot be.
  media.src = location.href.replace("/view/", "/stream/");
}

const STYLE = `
  html, body { height: 100%; margin: 0; overflow: hidden; color: gray; font: 12px sans-serif; }
  body { display: flex; align-items: center; justify-content: center; }
  img { max-width: 100%; max-height: 100%; object-fit: scale-down; }
  audio { width: 100%; }
  video { width: 100%; height: 100%; }`;

/** None for what is no picture, sound or film. */
export function mediaPage(remotePath: string): { headers: OutgoingHttpHeaders; body: string } | undefined {
  const [kind = ""] = getMime(remotePath).split("/");
  const element = {
    image: "<img>",
    audio: "<audio controls autoplay></audio>",
    video: "<video controls autoplay></video>",
  }[kind];
  if (!element) return undefined;
  const name = showHiddenInName(remotePath.slice(remotePath.lastIndexOf("/") + 1));
  // Within a script "<" could begin its end.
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
