import { readFile, writeFile } from "node:fs/promises";
import { chromium, type Page } from "playwright-core";
import { BACKGROUNDS, HEIGHT, WIDTH } from "./backgrounds.ts";

/**
 * Draws the application's icons and the background pictures into `resources/`. Run it after changing one of the
 * drawings: `node scripts/pictures/draw.ts /usr/bin/chromium`.
 */
const ICONS = "resources/icons";
const [executablePath = "/usr/bin/chromium"] = process.argv.slice(2);
const browser = await chromium.launch({ executablePath, chromiumSandbox: process.getuid?.() !== 0 });
const page = await browser.newPage();

/** The drawing made for a size: small icons have fewer and stronger forms, set on whole pixels. */
const drawingFor = (size: number) => (size <= 32 ? "brand-mark" : size <= 96 ? "icon-small" : "icon");

async function drawIcon(name: string, size: number, color = "black"): Promise<Buffer> {
  const svg = await readFile(`${ICONS}/${name}.svg`, "utf8");
  return draw(
    page,
    svg.replace(/width="\d+" height="\d+"/, `width="${size}" height="${size}" fill="${color}"`),
    size,
    size,
  );
}

const images: [size: number, png: Buffer][] = [];
for (const size of [16, 24, 32, 48, 64, 128, 256]) images.push([size, await drawIcon(drawingFor(size), size)]);
await writeFile(`${ICONS}/icon.ico`, packIco(images));
await writeFile(`${ICONS}/icon.png`, await drawIcon("icon", 512));
await writeFile(`${ICONS}/tray.png`, await drawIcon("brand-mark", 32));
await writeFile(`${ICONS}/tray-on-light.png`, await drawIcon("tray", 32, "#23211e"));
await writeFile(`${ICONS}/tray-on-dark.png`, await drawIcon("tray", 32, "#dedcd9"));

for (const [name, content] of Object.entries(BACKGROUNDS)) {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}">${content()}</svg>`;
  await writeFile(`resources/bg/${name}.jpg`, await draw(page, svg, WIDTH, HEIGHT, "jpeg"));
}
await browser.close();

async function draw(canvas: Page, svg: string, width: number, height: number, type: "png" | "jpeg" = "png") {
  await canvas.setViewportSize({ width, height });
  await canvas.setContent(`<style>body { margin: 0; line-height: 0 }</style>${svg}`);
  return canvas.screenshot(type === "png" ? { omitBackground: true } : { type, quality: 80 });
}

/** A Windows icon file: a list of pictures in several sizes, each a PNG of its own. */
function packIco(pictures: [size: number, png: Buffer][]): Buffer {
  const header = Buffer.alloc(6 + 16 * pictures.length);
  header.writeUInt16LE(1, 2); // icons, not pointers
  header.writeUInt16LE(pictures.length, 4);
  let offset = header.length;
  for (const [index, [size, png]] of pictures.entries()) {
    const entry = 6 + 16 * index;
    header.writeUInt8(size % 256, entry); // 0 stands for 256
    header.writeUInt8(size % 256, entry + 1);
    header.writeUInt16LE(1, entry + 4); // colour planes
    header.writeUInt16LE(32, entry + 6); // bits a pixel
    header.writeUInt32LE(png.length, entry + 8);
    header.writeUInt32LE(offset, entry + 12);
    offset += png.length;
  }
  return Buffer.concat([header, ...pictures.map(([, png]) => png)]);
}
