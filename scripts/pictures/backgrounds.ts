/** The size of a background picture, in pixels. */
export const WIDTH = 1920;
export const HEIGHT = 1080;

/**
 * The pictures that may lie behind a terminal, by file name. All of them stay between the terminal's own dark and a
 * little above it, with at most a breath of colour: whatever is written over them has to be read all day.
 */
export const BACKGROUNDS: Record<string, () => string> = {
  "bg-terminal-graphite": () =>
    glow("#1c1c1d", "#252526", 0.7, 0.1) +
    repeat(90, (step) => line(0, step * 12 + 6, WIDTH, step * 12 + 6, "#ffffff", 0.012)),

  // Conductors that run in lanes and bend around the places of components.
  "bg-premium-silicon": () =>
    ground("#1c1d1e") +
    repeat(22, (lane) => {
      const y = 60 + lane * 44;
      const bend = 500 + ((lane * 7) % 11) * 90;
      const drop = lane % 3 === 0 ? 66 : 22;
      return (
        path(`M0 ${y}H${bend}l${drop} ${drop}H${WIDTH}`, "#2a2c2e") +
        dot(bend, y, 4, "#303336") +
        dot(WIDTH - 90, y + drop, 4, "#303336")
      );
    }),

  // Eight flat facets around one point.
  "bg-3d-prism": () =>
    facets(
      [1480, 470],
      [
        [1480, 0],
        [WIDTH, 0],
        [WIDTH, 420],
        [WIDTH, HEIGHT],
        [1300, HEIGHT],
        [620, HEIGHT],
        [0, HEIGHT],
        [0, 0],
      ],
      ["#1f1f1f", "#242423", "#1d1d1d", "#222221", "#1e1e1e", "#232322", "#1d1d1d", "#212120"],
    ),

  // Racks in rows that get lower towards the middle.
  "bg-idc-teal-array": () =>
    ground("#1b1d1e") +
    repeat(16, (rack) => {
      const side = rack < 8 ? rack : 15 - rack;
      const height = 900 - side * 84;
      const x = 24 + rack * 118;
      const units = Math.floor(height / 36);
      return (
        box(x, (HEIGHT - height) / 2, 102, height, "#1e2224") +
        repeat(units, (unit) => box(x + 8, (HEIGHT - height) / 2 + 8 + unit * 36, 86, 24, "#20282a"))
      );
    }),

  // Frames, each inside the last, that lead to one opening.
  "bg-idc-optic-gateway": () =>
    ground("#1b1c1e") +
    repeat(9, (step) => {
      const inset = step * 52;
      return `<rect x="${260 + inset * 1.4}" y="${40 + inset}" width="${1400 - inset * 2.8}" height="${1000 - inset * 2}" rx="${14}" fill="none" stroke="#27323a" stroke-width="${9 - step * 0.8}"/>`;
    }),

  // Fibres that leave one bundle.
  "bg-idc-fiber-core": () =>
    ground("#1b1c1e") +
    repeat(44, (fibre) => {
      const end = fibre * 50 - 540;
      return path(`M-40 ${520 + fibre * 1.5}C700 ${520 + fibre * 1.5} 900 ${end} ${WIDTH + 40} ${end}`, "#26313a", 1.6);
    }),

  "bg-neon-server-cores": () =>
    ground("#1b1b1d") +
    repeat(12, (column) =>
      repeat(18, (row) => {
        const lit = (column * 5 + row * 3) % 7 === 0;
        return (
          box(60 + column * 152, 36 + row * 57, 128, 39, "#202024") +
          box(72 + column * 152, 53 + row * 57, 26, 4, lit ? "#3b4d63" : "#282a30")
        );
      }),
    ),

  "bg-neon-holo-cube": () =>
    ground("#1b1b1e") +
    repeat(7, (step) => {
      const size = 70 + step * 66;
      const [x, y, half] = [1340, 540, size * 0.866];
      const hexagon = `M${x} ${y - size}L${x + half} ${y - size / 2}V${y + size / 2}L${x} ${y + size}L${x - half} ${y + size / 2}V${y - size / 2}Z`;
      return path(
        `${hexagon}M${x} ${y}V${y + size}M${x} ${y}L${x + half} ${y - size / 2}M${x} ${y}L${x - half} ${y - size / 2}`,
        "#2a2c3a",
        2,
      );
    }),

  // Threads that a prism bends.
  "bg-data-weave-prism": () =>
    ground("#1c1c1d") +
    `<path d="M1180 200L1560 860H800Z" fill="#212123"/>` +
    repeat(24, (thread) =>
      path(`M0 ${420 + thread * 9}L${1010 + thread * 3} ${500 + thread * 6}L${WIDTH} ${260 + thread * 30}`, "#2b2c31"),
    ),

  "bg-data-weave-quantum": () =>
    ground("#1b1c1d") +
    repeat(25, (column) =>
      repeat(15, (row) => {
        const x = column * 80 + (row % 2) * 40;
        const y = row * 76;
        const radius = 1.5 + 2.5 * Math.abs(Math.sin(column * 0.35 + row * 0.5));
        return path(`M${x} ${y}l40 76M${x} ${y}l-40 76`, "#222627") + dot(x, y, radius, "#333c3e");
      }),
    ),

  "bg-data-weave-orbit": () =>
    ground("#1b1b1c") +
    repeat(13, (orbit) => {
      const turn = `rotate(${-24 + orbit * 3} 1200 540)`;
      return `<ellipse cx="1200" cy="540" rx="${150 + orbit * 88}" ry="${60 + orbit * 40}" transform="${turn}" fill="none" stroke="#28292c" stroke-width="1.5"/>`;
    }) +
    dot(1200, 540, 26, "#25272a"),

  "bg-neon-green-flow": () =>
    ground("#1a1c1b") + waves(26, (step) => `rgb(${30 + step * 0.2} ${36 + step * 0.4} ${33 + step * 0.2})`, 150),

  // Sheets of light that hang from above.
  "bg-aurora-glassfall": () =>
    ground("#1a1b1d") +
    repeat(16, (sheet) => {
      const x = sheet * 126 - 40;
      const color = sheet % 2 ? "#2a3d42" : "#2d3346";
      return fall(x, 110 + ((sheet * 37) % 60), 560 + ((sheet * 211) % 470), color, sheet);
    }),

  "bg-liquid-spectrum": () =>
    glow("#1b1b1d", "#20262a", 0.15, 0.9) + waves(14, (step) => `hsl(${190 + step * 9} 14% 15%)`, 230),

  "bg-prismatic-bloom": () =>
    ground("#1b1b1c") +
    repeat(24, (petal) => {
      const turn = `rotate(${petal * 15} 1380 600)`;
      return `<ellipse cx="1380" cy="330" rx="74" ry="270" transform="${turn}" fill="hsl(${petal * 15} 12% 30%)" fill-opacity=".07"/>`;
    }),

  // A round door with its bolts.
  "bg-titanium-vault": () =>
    glow("#1c1c1c", "#242525", 0.7, 0.5) +
    [470, 400, 392, 250, 120].map((radius) => ring(1340, 540, radius, "#2b2c2c")).join("") +
    repeat(24, (bolt) => {
      const angle = (bolt * Math.PI) / 12;
      return dot(1340 + 435 * Math.cos(angle), 540 + 435 * Math.sin(angle), 10, "#2a2b2b");
    }) +
    repeat(5, (spoke) => {
      const angle = (spoke * 2 * Math.PI) / 5 - Math.PI / 2;
      const at = (radius: number) => `${1340 + radius * Math.cos(angle)} ${540 + radius * Math.sin(angle)}`;
      return path(`M${at(120)}L${at(250)}`, "#2b2c2c", 16);
    }),
};

type Point = [x: number, y: number];

function repeat(times: number, draw: (step: number) => string): string {
  return Array.from({ length: times }, (_, step) => draw(step)).join("");
}

const box = (x: number, y: number, width: number, height: number, fill: string) =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${fill}"/>`;

const ground = (fill: string) => box(0, 0, WIDTH, HEIGHT, fill);

const dot = (x: number, y: number, radius: number, fill: string) =>
  `<circle cx="${x}" cy="${y}" r="${radius}" fill="${fill}"/>`;

const ring = (x: number, y: number, radius: number, stroke: string) =>
  `<circle cx="${x}" cy="${y}" r="${radius}" fill="none" stroke="${stroke}" stroke-width="2"/>`;

const path = (d: string, stroke: string, width = 1.5) =>
  `<path d="${d}" fill="none" stroke="${stroke}" stroke-width="${width}"/>`;

const line = (x1: number, y1: number, x2: number, y2: number, stroke: string, opacity: number) =>
  `<path d="M${x1} ${y1}L${x2} ${y2}" stroke="${stroke}" stroke-opacity="${opacity}"/>`;

/** A ground that gets lighter towards a place, given in parts of the picture. */
const glow = (dark: string, light: string, x: number, y: number) =>
  `<radialGradient id="glow" cx="${x}" cy="${y}" r="0.9"><stop stop-color="${light}"/><stop offset="1" stop-color="${dark}"/></radialGradient>${ground("url(#glow)")}`;

function facets(centre: Point, corners: Point[], fills: string[]): string {
  return repeat(corners.length, (step) => {
    const next = corners[(step + 1) % corners.length];
    const points = [centre, corners[step], next].join(" ");
    return `<polygon points="${points}" fill="${fills[step]}" stroke="${fills[step]}"/>`;
  });
}

function waves(count: number, color: (step: number) => string, height: number): string {
  return repeat(count, (step) => {
    const y = 180 + step * (720 / count);
    const lift = height * Math.cos(step / 5);
    return path(
      `M-20 ${y}C500 ${y - lift} 900 ${y + lift} 1300 ${y}S1800 ${y - lift} ${WIDTH + 20} ${y + lift / 2}`,
      color(step),
      2.5,
    );
  });
}

function fall(x: number, width: number, height: number, color: string, id: number): string {
  return `<linearGradient id="fall${id}" x2="0" y2="1"><stop stop-color="${color}" stop-opacity=".42"/><stop offset="1" stop-color="${color}" stop-opacity="0"/></linearGradient>${box(x, 0, width, height, `url(#fall${id})`)}`;
}
