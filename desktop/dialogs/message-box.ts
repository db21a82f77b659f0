import { readFileSync } from "node:fs";
import type {
  AppWindow,
  DesktopOptions,
  FirstWindow,
  MessageBoxOptions,
  PagePort,
  PageResponse,
  PageRules,
  WindowOptions,
} from "../types.ts";

const WIDTH = 480;
const FIRST_HEIGHT = 180;

type OpenWindow = (options: WindowOptions, rules: PageRules) => Promise<AppWindow>;

/**
 * Shows a small window with a text and buttons. The browser draws it, so it looks the same on all systems and needs no
 * other program.
 */
export async function showMessageBox(
  openWindow: OpenWindow,
  options: MessageBoxOptions,
  { iconPath, firstWindow }: Pick<DesktopOptions, "iconPath" | "firstWindow">,
): Promise<number> {
  const { buttons, defaultButton = 0, cancelButton = buttons.length - 1, title, owner, signal } = options;
  const window = await openWindow(
    { title, width: WIDTH, height: FIRST_HEIGHT, position: await centreOf(owner), opener: owner },
    {
      answerRequest: ({ url }) =>
        url.endsWith("/icon") && iconPath
          ? { status: 200, body: readFileSync(iconPath) }
          : boxPage(options, firstWindow),
      bridgeScript: `(port) => (${runBox})(port, ${defaultButton}, ${cancelButton})`,
      isOwnPage: () => true,
      openOutside: () => {},
    },
  );
  return new Promise((resolve) => {
    window.on("message", (text) => {
      const message = JSON.parse(text) as { height?: number; answer?: number };
      if (message.height) void window.setContentHeight(message.height).then(() => window.focus());
      if (message.answer === undefined) return;
      resolve(message.answer);
      window.destroy();
    });
    for (const event of ["closeRequested", "crashed"] as const) window.on(event, () => window.destroy());
    window.on("closed", () => resolve(cancelButton));
    signal?.addEventListener("abort", () => window.destroy(), { once: true });
    if (signal?.aborted) window.destroy();
    void window.load("/message-box");
  });
}

async function centreOf(owner: AppWindow | undefined) {
  if (!owner || owner.isDestroyed) return undefined;
  const { x, y, width, height } = await owner.bounds();
  return { x: Math.round(x + (width - WIDTH) / 2), y: Math.round(y + (height - FIRST_HEIGHT) / 3) };
}

/** Runs in the page. */
function runBox(port: PagePort, defaultButton: number, cancelButton: number) {
  const answer = (index: number) => port.send(JSON.stringify({ answer: index }));
  addEventListener("DOMContentLoaded", () => {
    const buttons = [...document.querySelectorAll("button")];
    buttons.forEach((button, index) => {
      button.addEventListener("click", () => answer(index));
    });
    buttons[defaultButton]?.focus();
    port.send(JSON.stringify({ height: document.body.offsetHeight }));
  });
  addEventListener("keydown", (event) => {
    if (event.key === "Escape") answer(cancelButton);
  });
}

/** Uses the application's theme if it is known, or else the system's. */
function boxPage(options: MessageBoxOptions, theme: FirstWindow | undefined): PageResponse {
  const { type, title, message, detail, buttons, defaultButton = 0 } = options;
  const scheme = theme ? (theme.isDark ? "dark" : "light") : "light dark";
  const buttonTags = buttons.map((label, index) => {
    const look = index === defaultButton ? ' class="main"' : "";
    return `<button type="button"${look}>${escapeHtml(label)}</button>`;
  });
  return {
    status: 200,
    headers: {
      "Content-Type": "text/html; charset=utf-8",
      "Content-Security-Policy": "default-src 'none'; style-src 'unsafe-inline'; img-src 'self'",
    },
    body: `<!doctype html>
<title>${escapeHtml(title)}</title>
<link rel="icon" href="/icon">
<style>:root { color-scheme: ${scheme}; }${STYLE}</style>
<body class="${type}">
<h1>${escapeHtml(message)}</h1>
${detail ? `<p>${escapeHtml(detail)}</p>` : ""}
<footer>${buttonTags.join("")}</footer>`,
  };
}

const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);

const STYLE = `
:root {
  --float: light-dark(#fdfdfb, #262422);
  --ink: light-dark(#23211e, #dedcd9);
  --ink-2: light-dark(#524f4b, #aca9a4);
  --line-strong: light-dark(#bdbab6, #44423f);
  --accent: light-dark(#0a5260, #7cc5d3);
  --accent-fill: light-dark(#0a5260, #186575);
  --signal: var(--accent);
}
.warning { --signal: light-dark(#a0530d, #e7a461); }
.error { --signal: light-dark(#ac2724, #f07b74); }
html { background: var(--float); }
body {
  margin: 0; padding: 20px 20px 16px; border-top: 3px solid var(--signal); overflow: hidden;
  font: 13px/18px "IBM Plex Sans", "Segoe UI", "Microsoft YaHei UI", "PingFang SC", "Noto Sans CJK SC", sans-serif;
  color: var(--ink); overflow-wrap: anywhere;
}
h1 { margin: 0; font-size: 15px; line-height: 20px; font-weight: 600; }
p { margin: 8px 0 0; white-space: pre-wrap; color: var(--ink-2); max-height: 400px; overflow: auto; }
footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 20px; }
button {
  font: inherit; min-width: 72px; height: 28px; padding: 0 12px; border-radius: 4px;
  border: 1px solid var(--line-strong); background: transparent; color: var(--ink);
}
button.main { background: var(--accent-fill); border-color: var(--accent-fill); color: #fff; font-weight: 500; }
button:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }
`;
