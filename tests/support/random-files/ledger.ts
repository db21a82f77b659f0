import { lstatSync, readdirSync, readFileSync, readlinkSync, rmSync, type Stats } from "node:fs";
import path from "node:path/posix";
import { waitUntil } from "../wait.ts";

/** A text that can be told from every other, and from a part of itself. */
export const recordOf = (id: string, length = 10): string => `#${id} ${length} ${`${id}.`.repeat(length)}\n`;

const HIDDEN_NAME = /\/\.zyravik-/;

interface Place {
  path: string;
  /** As the directory lists it. */
  file: string;
  inode: string;
}

interface Removal extends Required<Pick<Giving, "kept" | "only">> {
  at: string;
  inodes: ReadonlySet<string>;
  ids: ReadonlySet<string>;
  from: number;
  /** Until when also that is given up which comes to this place. */
  until: number;
}

interface Giving {
  /** Texts that he keeps. */
  kept?: ReadonlySet<string>;
  /** Which of the files below the path. */
  only?: (file: string) => boolean;
  /** Also what comes to these places until the function returned is called, as into a folder while it is deleted. */
  isOpen?: boolean;
}

/**
 * Knows each text that anybody has written below the roots, and which of them somebody has given up: by deleting, or
 * by agreeing to replace, what he saw at that moment.
 */
export class FileLedger {
  readonly #roots: string[];
  /** Finds the mounted disks and folders below the roots. Whoever gives a folder away keeps what is mounted in it. */
  readonly #mounts: () => string[];
  /** A disk that takes names for one that differ in case. */
  readonly #caselessDisk: string;
  /** Paths of folders, by inode: one that is mounted in a second place is one folder. */
  readonly #folders = new Map<string, string>();
  readonly #written = new Map<string, Place>();
  readonly #lastSeen = new Map<string, { time: number; places: Place[] }>();
  readonly #trails = new Map<string, Set<string>>();
  readonly #removals: Removal[] = [];
  readonly #moves: { from: string; to: string }[] = [];
  readonly #parsed = new Map<string, { ids: string[]; torn: string[] }>();
  readonly #packed = new Set<string>();
  readonly #problems: string[] = [];
  readonly log: { time: number; text: string; paths: string[] }[] = [];

  constructor(roots: string[], mounts: () => string[], caselessDisk: string) {
    this.#roots = roots;
    this.#mounts = mounts;
    this.#caselessDisk = caselessDisk;
  }

  #sameCase = (file: string) =>
    file.startsWith(`${this.#caselessDisk}/`)
      ? this.#caselessDisk + file.slice(this.#caselessDisk.length).toLowerCase()
      : file;

  /** The kernel may know less of a file by another way to write its name. */
  #asListed(file: string): string {
    if (this.#sameCase(file) !== file || !file.startsWith(`${this.#caselessDisk}/`)) return file;
    return file
      .slice(this.#caselessDisk.length + 1)
      .split("/")
      .reduce((folder, wanted) => {
        const name = namesIn(folder).find((one) => one.toLowerCase() === wanted);
        return `${folder}/${name ?? wanted}`;
      }, this.#caselessDisk);
  }

  note(text: string, ...paths: string[]): void {
    const places = new Set(paths.flatMap((place) => [place, this.resolve(place)]));
    this.log.push({ time: performance.now(), text, paths: [...places] });
  }

  /** Somebody has written these texts. */
  wrote(file: string, ...ids: string[]): void {
    const at = this.resolve(file);
    const place = { path: at, file, inode: inodeOf(attributesOf(this.#asListed(at))) };
    for (const id of ids) {
      this.#written.set(id, place);
      // It may have been seen under the name that it had before.
      if (this.#lastSeen.get(id)?.places.every((seen) => !attributesOf(seen.file))) this.#lastSeen.delete(id);
      this.#trails.get(id)?.add(at);
    }
  }

  /** Somebody gives up what is at these paths now. */
  give(paths: string[], giving: Giving = {}): () => void {
    this.look();
    const removals = this.#give(paths, giving);
    return () => {
      for (const removal of removals) removal.until = Math.min(removal.until, performance.now());
    };
  }

  #give(paths: string[], { kept = new Set(), only = () => true, isOpen = false }: Giving): Removal[] {
    const removals = paths.map((file): Removal => {
      const at = this.resolve(file);
      const found = [...this.#filesAt(this.#asListed(at))].filter((place) => only(place.path));
      const ids = new Set(found.flatMap((place) => this.#read(place).ids).filter((id) => !kept.has(id)));
      const from = performance.now();
      const until = isOpen && !this.#mounts().includes(at) ? Number.POSITIVE_INFINITY : 0;
      return { at, ids, kept, inodes: new Set(found.map(({ inode }) => inode)), only, from, until };
    });
    this.#removals.push(...removals);
    return removals;
  }

  /** Somebody moves something into a folder. If his text is given up there, nobody misses it where it was. */
  moves(from: string, to: string): void {
    this.#moves.push({ from: this.resolve(from), to: this.resolve(`${to}/.`) });
  }

  /** Somebody lets these be packed. An archiver takes a file as long as it was at first, and says that it has changed. */
  packs(targets: string[]): void {
    for (const target of targets) this.#packed.add(target);
  }

  /** Removes a file for somebody who has taken it from its place and knows what it holds. */
  remove(file: string, place: string): void {
    this.look();
    for (const removal of this.#give([file], {})) this.#removals.push({ ...removal, at: this.resolve(place) });
    rmSync(file);
  }

  /** The texts at a path now. */
  idsAt(file: string): Set<string> {
    const files = [...this.#filesAt(this.#asListed(this.resolve(file)))];
    const shown = files.filter((place) => !HIDDEN_NAME.test(place.path));
    return new Set(shown.flatMap((place) => this.#read(place).ids));
  }

  /**
   * Somebody makes a copy or an archive. The function returned expects in it what the source has held all the time, and
   * also what somebody has deleted there since `hasBegun`, which tells whether the program has begun to read.
   */
  expectCopy(source: string, hasBegun: () => boolean): (name: string, copied: ReadonlySet<string>) => void {
    let begunAt = Number.POSITIVE_INFINITY;
    const begin = () => {
      begunAt = performance.now();
    };
    void waitUntil(hasBegun).then(begin, () => {});
    const texts = this.idsAt(source);
    return (name, copied) => {
      const left = this.idsAt(source);
      const isExpected = (id: string) => {
        const given = this.#removals.filter(({ ids }) => ids.has(id));
        const isOfSource = ({ at, from, until }: Removal) =>
          from > begunAt && until > 0 && touches(at, this.resolve(source));
        return given.length === 0 ? left.has(id) : given.every(isOfSource);
      };
      const missing = [...texts].filter((id) => !copied.has(id) && isExpected(id));
      if (missing.length === 0) return;
      const trail = missing.reduce((places, id) => places.union(this.#trailOf(id)), new Set([this.resolve(source)]));
      this.#problems.push(`INCOMPLETE ${name} lacks ${missing.join(" ")}\n${this.#story(trail)}`);
    };
  }

  /** Notes where each text is. Returns all files, those that are hidden by the program too. */
  look(): Place[] {
    const time = performance.now();
    const files = this.#roots.flatMap((root) => [...this.#filesAt(root, [])]);
    const seen = new Map<string, Place[]>();
    for (const place of files) {
      if (HIDDEN_NAME.test(place.path)) continue;
      for (const id of this.#read(place).ids) seen.set(id, [...(seen.get(id) ?? []), place]);
    }
    for (const [id, places] of seen) {
      this.#lastSeen.set(id, { time, places });
      const trail = this.#trails.get(id) ?? new Set();
      this.#trails.set(id, trail);
      for (const place of places) trail.add(place.path);
    }
    return files;
  }

  /** Describes every text that is gone though nobody gave it up, and every file that is a mixture. */
  findProblems(): string[] {
    const all = this.look();
    const files = all.filter((place) => !HIDDEN_NAME.test(place.path));
    // An empty file stays if somebody has moved the link or the mounted folder by which the program had reached it.
    const hidden = all.filter((place) => !files.includes(place) && attributesOf(place.file)?.size !== 0);
    // What was copied of a file that has gone meanwhile says so by its name.
    const isPartial = (file: string) =>
      /\.incomplete(\/|$)/.test(file) || this.#packed.values().some((target) => touches(target, file));
    const isTorn = (place: Place) => this.#read(place).torn.length > 0 && !isPartial(place.path);
    const present = new Set(files.flatMap((place) => this.#read(place).ids));
    const lost = [...this.#written.keys()].filter((id) => !present.has(id) && !this.#isGivenAway(id));
    const byStory = Map.groupBy(lost, (id) => this.#story(this.#trailOf(id)));
    const describe = (place: Place) => `${place.path}\n${this.#story(new Set([place.path]))}`;
    const isPartOf = (place: Place, id: string) => contentOf(place.file).includes(id);
    return [
      ...Array.from(byStory, ([story, ids]) => {
        const parts = all.filter((place) => ids.some((id) => isPartOf(place, id))).map((place) => place.path);
        const left = parts.length > 0 ? `; something is left in ${parts.join(", ")}` : "";
        return `LOST ${ids.join(" ")}: ${[...this.#trailOf(ids[0] ?? "")].join(", ")}${left}\n${story}`;
      }),
      ...files.filter(isTorn).map((place) => `MIXED ${this.#read(place).torn.join(" ")} in ${describe(place)}`),
      ...hidden.map((place) => `HIDDEN ${describe(place)}`),
      ...this.#problems,
    ];
  }

  /** Where a text has been seen, and where somebody may have moved it since. */
  #trailOf(id: string): Set<string> {
    const seen = this.#trails.get(id) ?? new Set([this.#written.get(id)?.path ?? ""]);
    const left = this.#moves.filter(({ from }) => seen.values().some((place) => touches(place, from)));
    return seen.union(new Set(left.map(({ from, to }) => `${to}/${path.basename(from)}`)));
  }

  #isGivenAway(id: string): boolean {
    const written = this.#written.get(id);
    const { time, places } = this.#lastSeen.get(id) ?? { time: 0, places: written ? [written] : [] };
    return Map.groupBy(places, ({ inode }) => inode)
      .entries()
      .every(([inode, names]) =>
        this.#removals.some((removal) => {
          if (removal.kept.has(id)) return false;
          const isBelow = names.some((place) => this.#isWithin(place.path, removal.at));
          const hasMovedThere = () =>
            this.#moves.some(
              ({ from, to }) => touches(removal.at, to) && names.some((place) => touches(place.path, from)),
            );
          if (!removal.ids.has(id)) {
            const isMeant = isBelow ? names.some((place) => removal.only(place.path)) : hasMovedThere();
            return isMeant && removal.until >= time;
          }
          return removal.inodes.has(inode) || isBelow || hasMovedThere();
        }),
      );
  }

  /** What was done at the places where a text has been. */
  #story(trail: ReadonlySet<string>): string {
    // The service changes single files.
    const isNear = (place: string, at: string, text: string) =>
      text.startsWith("service") ? place === at : touches(place, at);
    const entries = this.log.filter(({ paths, text }) =>
      paths.some((at) => trail.values().some((place) => isNear(place, at, text))),
    );
    if (entries.length === 0) entries.push(...this.log.filter(({ text }) => !text.startsWith("service")));
    const start = this.log[0]?.time ?? 0;
    return entries.map(({ time, text }) => `  ${((time - start) / 1000).toFixed(3)} ${text}`).join("\n");
  }

  #mountOf = (file: string) =>
    this.#mounts()
      .filter((mount) => file === mount || file.startsWith(`${mount}/`))
      .sort((one, other) => other.length - one.length)[0];

  #isWithin = (file: string, root: string): boolean =>
    file === root || (file.startsWith(`${root}/`) && this.#mountOf(file) === this.#mountOf(root));

  /** The path without links in its folders. Links that begin with a slash would lead out of the server. */
  resolve(file: string): string {
    let resolved = "/";
    for (const folder of path.dirname(file).split("/")) {
      const next = path.join(resolved, folder);
      const isAbove = this.#roots.some((root) => `${root}/`.startsWith(`${next}/`));
      const isLink = !isAbove && attributesOf(next)?.isSymbolicLink();
      resolved = isLink ? path.join(resolved, readlinkSync(next)) : (this.#twinOf(next) ?? next);
    }
    return this.#sameCase(path.join(resolved, path.basename(file)));
  }

  /** Where else a mounted folder lies. */
  #twinOf(mount: string): string | undefined {
    if (!this.#mounts().includes(mount)) return undefined;
    const inode = inodeOf(attributesOf(mount));
    const folder = this.#folders.get(inode);
    return folder !== mount && folder && inodeOf(attributesOf(folder)) === inode ? folder : undefined;
  }

  *#filesAt(file: string, left: readonly string[] = this.#mounts()): Generator<Place> {
    if (left.includes(file)) return;
    const attributes = attributesOf(file);
    if (attributes?.isFile()) yield { path: this.#sameCase(file), file, inode: inodeOf(attributes) };
    if (!attributes?.isDirectory() || this.#twinOf(file)) return;
    if (!this.#mounts().includes(file)) this.#folders.set(inodeOf(attributes), file);
    for (const name of namesIn(file)) yield* this.#filesAt(`${file}/${name}`, left);
  }

  #read({ file }: Place): { ids: string[]; torn: string[] } {
    const attributes = attributesOf(file);
    if (!attributes?.isFile()) return { ids: [], torn: [] };
    const key = [inodeOf(attributes), attributes.size, attributes.mtimeMs, attributes.ctimeMs].join();
    const known = this.#parsed.get(key);
    if (known) return known;
    const read = textsIn(contentOf(file));
    this.#parsed.set(key, read);
    return read;
  }
}

/** Whether one of the paths lies in the other. */
const touches = (one: string, other: string) => `${one}/`.startsWith(`${other}/`) || `${other}/`.startsWith(`${one}/`);

const inodeOf = (attributes: Stats | undefined) => `${attributes?.dev}:${attributes?.ino}`;

const attributesOf = (file: string): Stats | undefined => unlessGone(() => lstatSync(file));
const namesIn = (directory: string): string[] => unlessGone(() => readdirSync(directory)) ?? [];
const contentOf = (file: string): string => unlessGone(() => readFileSync(file, "latin1")) ?? "";

/** Undefined if a file has gone, with one of its folders or by itself. */
export function unlessGone<Result>(look: () => Result): Result | undefined {
  try {
    return look();
  } catch {
    return undefined;
  }
}

/** Which texts a file holds, and what is left of others. */
export function textsIn(content: string): { ids: string[]; torn: string[] } {
  const ids: string[] = [];
  const torn: string[] = [];
  if (!content.startsWith("#")) {
    // An archive, or a note of the trash. Somebody may have appended to it.
    for (const { index, 1: id = "", 2: length } of content.matchAll(/#(\w+) (\d{1,5}) /g)) {
      if (content.startsWith(recordOf(id, Number(length)), index)) ids.push(id);
    }
    return { ids, torn };
  }
  const lines = content.split("\n");
  // What is appended becomes visible page by page, so a copy may end with the beginning of a text.
  if (lines.length > 1 && lines.at(-1)?.startsWith("#")) lines.pop();
  for (const line of lines) {
    const [, id = "", length] = /^#(\w+) (\d+) /.exec(line) ?? [];
    if (`${line}\n` === recordOf(id, Number(length))) ids.push(id);
    else if (line !== "") torn.push(line.slice(0, 30));
  }
  return { ids, torn };
}
