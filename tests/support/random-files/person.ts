/*
 * Simulates a user of a file panel who takes random but repeatable actions on a shared tree, and
 * tells the ledger beforehand which texts may be lost through them. After connecting, work() must
 * run first because it sets the tree and the random numbers; it then lists a folder, chooses an
 * action and reads the notices, round after round. Questions from the window come back through a
 * table of answers, and those answers are where most permissions to overwrite or delete are given.
 * Transfers run on in the background, so finish() has to wait for them before it withdraws the
 * permissions that are still open.
 */
import * as fs from "node:fs";
import path from "node:path/posix";
import { setTimeout as sleep } from "node:timers/promises";
import { gunzipSync } from "node:zlib";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import type { ConflictPolicy, TransferItem } from "../../../bridge/records/transfers.ts";
import type { openBridgedPage } from "../bridged-page.ts";
import { ThreadWindow } from "../page-thread/window.ts";
import { waitUntil } from "../wait.ts";
import { textsIn, unlessGone } from "./ledger.ts";
import { isUnfinished, NAMES, type Random, randomOf, type SharedTree } from "./shared-tree.ts";

/**
 * Rounds of work() for one person; each makes one choice of action, which may turn out to do
 * nothing.
 */
const ACTIONS = 14;

/**
 * One row of the panel's "list". The path is the server's name for the entry and goes through the
 * tree's at() before this process can read it.
 */
interface Entry {
  name: string;
  path: string;
  type: string;
}

/**
 * targetPath lies on the server for an upload and on the local disk for a download, so kind
 * decides how it must be translated.
 */
interface TransferConflict {
  kind: "upload" | "download";
  isDirectory: boolean;
  targetPath: string;
  isPacked?: boolean;
}

const nameOf = path.basename;
/**
 * Narrower than isUnfinished, which also matches names ending in ".incomplete" and digits.
 */
const isStaging = (name: string) => name.startsWith(".zyravik-");

/** Whether the listing in a staging file is there, or a staging folder holds what follows it. */
function hasListed(staging: string): boolean {
  // For a staging file both lookups fail, since nothing can lie below a file, and the size decides
  // instead.
  if (["before", "new"].some((name) => fs.existsSync(`${staging}/${name}`))) return true;
  const file = unlessGone(() => fs.statSync(staging));
  // An empty file does not count yet, nor does a folder with neither name, nor one that has
  // vanished in the meantime.
  return Boolean(file?.isFile() && file.size > 0);
}

/**
 * Links are listed but not followed. Results begin with the directory exactly as it was passed in,
 * and #answerTransfer relies on that when it cuts the prefix off. A missing directory gives an
 * empty list.
 */
const filesIn = (directory: string): string[] =>
  (unlessGone(() => fs.readdirSync(directory, { recursive: true, withFileTypes: true })) ?? [])
    .filter((entry) => !entry.isDirectory())
    .map(({ parentPath, name }) => `${parentPath}/${name}`);

/** The names and the texts in a packed archive. */
function readArchive(archive: string): { names: string[]; texts: Set<string> } | undefined {
  // With latin1 one character stands for one byte, so the tar offsets below can be used on the
  // string.
  const content = unlessGone(() => gunzipSync(fs.readFileSync(archive)).toString("latin1"));
  if (content === undefined) return undefined;
  const names: string[] = [];
  for (let at = 0; at < content.length; ) {
    // A tar header holds the name in its first 100 bytes, filled up with NULs. The zero blocks at
    // the end of an archive give an empty name, which is left out.
    const [name = ""] = content.slice(at, at + 100).split("\0", 1);
    if (name) names.push(name);
    // The size is octal, and content is padded to blocks of 512. A file of 1000 bytes takes 2
    // blocks, so the next header is 512 + 1024 = 1536 bytes on. Blocks without a number count as
    // size 0, which keeps the loop moving.
    at += 512 + Math.ceil(Number.parseInt(content.slice(at + 124, at + 135), 8) / 512 || 0) * 512;
  }
  return { names, texts: new Set(textsIn(`#${content.replace(/\0+/g, "\n")}`).ids) };
}

/** Somebody who works in the file panel of his own window, and gives up only what he sees. */
export class Person {
  readonly name: string;
  readonly #window: ThreadWindow;
  readonly #dropLinks: () => void;
  /**
   * Set by work(). Whatever notes something or draws a place needs it.
   */
  #tree!: SharedTree;
  #random: Random = () => 0;
  /** Where the last action was. */
  #places: string[] = [];
  /**
   * Handlers by the name of the question. One stays until another action replaces it, so it must
   * be set before the call that may raise the question.
   */
  #answers: Record<string, (...args: never[]) => unknown> = {};
  /** Sources of downloads, by target. */
  readonly #sources = new Map<string, string>();
  /**
   * Background calls that have not settled; finish() waits until none is left.
   */
  readonly #transfers = new Set<Promise<unknown>>();
  /**
   * Ends of permissions that must outlast their action, because a transfer or the server may still
   * be at work.
   */
  #endings: (() => void)[] = [];

  constructor(name: string, page: ReturnType<typeof openBridgedPage>, dropLinks: () => void) {
    this.name = name;
    this.#dropLinks = dropLinks;
    // A question without a handler is answered with undefined.
    this.#window = new ThreadWindow("./file-panel.ts", page, (question, args) =>
      this.#answers[question]?.(...(args as never[])),
    );
  }

  connect = (connection: ConnectionConfig): Promise<unknown> => this.#window.call("start", connection);

  close = (): Promise<void> => this.#window.close();

  async work(tree: SharedTree): Promise<void> {
    this.#tree = tree;
    // Choices depend on the order of draws, so an added or removed draw changes what this person
    // does from there on for the same seed.
    this.#random = randomOf(`${tree.seed} ${this.name}`);
    // #download works out its targets in this folder, so both must name the same one.
    await this.#window.call("setDownloadDirectory", `${tree.local}/in`);
    for (let count = 0; count < ACTIONS; count++) {
      await this.#window.call("reconnect");
      // About one round in 14 loses the link after 0 to 399 ms. Nothing waits for it, so it can
      // strike in the middle of this action or of a later one.
      if (this.#random(14) === 0) void sleep(this.#random(400)).then(this.#loseLink);
      await this.#act();
      await this.#readNotices();
    }
  }

  /** Lets the transfers end, and tidies up the list. */
  async finish(): Promise<void> {
    // Reconnects each time, since a link may still drop while transfers run. Nobody will resume a
    // paused transfer now, so it is cancelled.
    await waitUntil(
      async () => {
        await this.#window.call("reconnect");
        const rows = await this.#window.call<TransferItem[]>("transfers");
        for (const { id, status } of rows) {
          if (status === "paused") await this.#window.call("transferAction", id, "cancel");
        }
        return this.#transfers.size === 0;
      },
      { intervalMs: 50 },
    );
    await this.#readNotices();
    await this.#window.call("clearHistory");
    // Comes after the transfers, whose overwriting these permissions cover. splice empties the
    // list as it is read.
    for (const end of this.#endings.splice(0)) end();
  }

  /**
   * An arrow function, because work() hands it to then() without its object.
   */
  #loseLink = (): void => {
    this.#tree.ledger.note(`${this.name} loses the link`);
    this.#dropLinks();
  };

  #note(text: string, ...places: string[]): void {
    // Notices are read later and noted with these places, so that they appear beside the action
    // that led to them.
    this.#places = places;
    this.#tree.ledger.note(`${this.name} ${text}`, ...places);
  }

  async #readNotices(): Promise<string[]> {
    const notices = await this.#window.call<string[]>("notices");
    if (notices.length > 0) this.#note(`reads: ${notices.join(" | ")}`, ...this.#places);
    return notices;
  }

  /**
   * An empty list gives undefined: the remainder by 0 is NaN, and no item has that index.
   */
  #pick = <Item>(items: readonly Item[]): Item | undefined => items[this.#random(items.length)];

  async #act(): Promise<void> {
    const directory = this.#tree.directory(this.#random);
    const entries = await this.#window.call<Entry[]>("list", directory);
    const shown = entries.filter(({ name }) => !isUnfinished(name));
    const entry = this.#pick(shown);
    // The picked entry comes first, and others join with a chance of one in four; the set drops a
    // second mention. If b is picked from a, b, c and the filter keeps a and b, the result is b,
    // a. #rename depends on this order.
    const chosen = new Set([...(entry ? [entry] : []), ...shown.filter(() => this.#random(4) === 0)]);
    const paths = Array.from(chosen, (one) => one.path);

    // Possible in an empty folder too, unlike those in withEntry.
    const always = {
      create: () => this.#create(directory),
      upload: () => this.#upload(directory),
      useTransfer: () => this.#useTransfer(),
      retryAll: () => this.#retryAll(),
      editLocally: () => this.#editLocally(),
    };
    const withEntry = {
      rename: () => this.#rename(paths[0] ?? ""),
      move: () => this.#paste("cut", paths),
      // The same as move, which doubles its chance: 2 of the 15 choices when there is an entry.
      moveElsewhere: () => this.#paste("cut", paths),
      copy: () => this.#paste("copy", paths),
      delete: () => this.#delete(paths),
      duplicate: () => this.#derive("duplicate", paths),
      compress: () => this.#derive("compress", paths),
      extract: () => this.#extract(shown),
      edit: () => this.#edit(shown.filter(({ type }) => type === "file")),
      download: () => this.#download(paths),
    };
    await this.#pick(Object.values(entry ? { ...always, ...withEntry } : always))?.();
  }

  async #rename(oldPath: string): Promise<void> {
    const { at, short } = this.#tree;
    const name = this.#pick(NAMES) ?? "";
    // The new name may be taken already, so the ledger note covers both places.
    this.#note(`renames ${short(oldPath)} to ${name}`, at(oldPath), at(`${path.dirname(oldPath)}/${name}`));
    await this.#window.call("rename", oldPath, name);
  }

  async #create(directory: string): Promise<void> {
    const name = this.#pick(NAMES) ?? "";
    const file = `${directory}/${name}`;
    // The panel asks for the name during the call below, so the answer has to be ready first.
    this.#answers.prompt = () => name;
    this.#note(`creates ${this.#tree.short(file)}`, this.#tree.at(file));
    await this.#window.call(this.#random(2) ? "createFile" : "createFolder");
  }

  async #delete(paths: string[]): Promise<void> {
    const { root, ledger, at } = this.#tree;
    if (paths.includes(`${root}/work`)) return; // Little would be left to work with.
    // Stays without effect if the panel never asks for confirmation, as then nothing was
    // permitted.
    let end = () => {};
    // Permission is given at the moment of consent, not when the action is chosen.
    this.#answers.confirm = () => {
      this.#note(`deletes ${this.#shorten(paths)}`, ...paths.map(at));
      end = ledger.give(paths.map(at), { isOpen: true });
      return true;
    };
    await this.#window.call("delete", paths);
    await this.#endWhenDone(end);
  }

  /** After a lost link, the server may go on with it. */
  async #endWhenDone(end: () => void): Promise<void> {
    const notices = await this.#readNotices();
    // After a lost link the permission stays open until finish(); otherwise it ends here.
    if (notices.some((notice) => /connection was lost/i.test(notice))) this.#endings.push(end);
    else end();
  }

  #shorten = (paths: string[]) => paths.map(this.#tree.short).join(" ");

  async #paste(purpose: "cut" | "copy", sources: string[]): Promise<void> {
    const { ledger, at, short } = this.#tree;
    const directory = this.#tree.directory(this.#random);
    const places = [...sources, ...sources.map((source) => `${directory}/${nameOf(source)}`)].map(at);
    this.#note(`${purpose === "cut" ? "moves" : "copies"} ${this.#shorten(sources)} to ${short(directory)}`, ...places);
    // Announced before the paste, since the texts will leave their old place without being lost.
    if (purpose === "cut") for (const source of sources) ledger.moves(at(source), at(directory));
    // Remembered before anything moves, because a source may be partly or wholly gone when the
    // conflict is answered.
    const pasted = sources.map((source) => ({ name: nameOf(source), texts: ledger.idsAt(at(source)) }));
    const ends: (() => void)[] = [];
    let isDone = false;
    // Staging entries in the target's folder, without the marks. A new one with a listing shows
    // that the server has begun on the target.
    const stagingBeside = (target: string) =>
      (unlessGone(() => fs.readdirSync(path.dirname(target))) ?? []).filter(
        (name) => isStaging(name) && !name.includes("-mark-"),
      );

    this.#answers.pasteConflict = ({ targetPath }: { targetPath: string }) => {
      const name = nameOf(targetPath);
      // Overwriting has half of the chances, as it is the answer that puts texts at risk.
      const action = this.#pick(["overwrite", "overwrite", "overwrite", "rename", "skip", "cancel"]);
      const appliesToAll = this.#random(3) === 0;
      this.#note(`answers ${action}${appliesToAll ? " to all" : ""} for ${short(`${directory}/${name}`)}`, ...places);
      // Gives up the target of the conflict, or those of all sources if the answer is for all.
      // With a.txt and site pasted and a conflict on a.txt, site stays protected unless
      // appliesToAll is set.
      for (const source of sources) {
        const target = ledger.resolve(at(`${directory}/${nameOf(source)}`));
        if (action !== "overwrite" || (!appliesToAll && nameOf(source) !== name)) continue;
        // No folder is given up for what lies in it, and no copy for what is left of its source.
        if (ledger.resolve(at(source)).startsWith(`${target}/`)) continue;
        const first = pasted.find((one) => one.name === nameOf(source))?.texts;
        // What the source held at the start or holds now must survive, even if part of it already
        // lies at the target.
        const kept = ledger.idsAt(at(source)).union(first ?? new Set<string>());
        const end = ledger.give([target], { kept, isOpen: true });
        ends.push(end);
        // The program knows only what lies there when the server has listed it, a moment after the answer.
        const others = stagingBeside(target);
        const hasBegun = () =>
          isDone ||
          stagingBeside(target).some((name) => !others.includes(name) && hasListed(path.join(target, "..", name)));
        // Permits what lies there at this point, then ends the open permission. In the other order
        // there would be a gap in which a rightful loss had no permission.
        const begin = () => {
          if (!isDone) ledger.give([target], { kept });
          end();
        };
        // With an answer for all, the start of each target is not watched, so these permissions
        // stay open until the paste is over.
        if (!appliesToAll) void waitUntil(hasBegun).then(begin, end);
      }
      return { action, appliesToAll };
    };
    await this.#window.call(purpose, sources);
    await this.#window.call("paste", directory);
    const left = await this.#window.call<string[]>("clipboard");
    // A cut that was interrupted leaves sources on the clipboard; half of the time he pastes them
    // again, on a fresh link.
    if (purpose === "cut" && left.length > 0 && this.#random(2)) {
      await this.#readNotices();
      this.#note(`pastes again what is left: ${this.#shorten(left)}`, ...places);
      await this.#window.call("reconnect");
      await this.#window.call("paste", directory);
    }
    // Lets the waiting hasBegun checks finish, and keeps begin from permitting anything more. An
    // end may be called here a second time.
    isDone = true;
    for (const end of ends) end();
  }

  /** Makes something new of each entry, which has to be whole. */
  async #derive(action: "duplicate" | "compress", paths: string[]): Promise<void> {
    const { at, ledger, short } = this.#tree;
    this.#note(`${action === "compress" ? "compresses" : "duplicates"} ${this.#shorten(paths)}`, ...paths.map(at));
    const namesBeside = (file: string) => unlessGone(() => fs.readdirSync(path.dirname(at(file)))) ?? [];
    let isDone = false;
    // The names are taken before the call, so that whatever is new afterwards can be told apart.
    const expected = paths.map((file) => {
      const names = namesBeside(file);
      // Of several, nobody sees from outside when each one's turn has come.
      const isMaking = () => namesBeside(file).some((name) => isStaging(name) && !names.includes(name));
      // The function tells the ledger when copying may have begun: for one path as soon as a new
      // staging entry appears, for several only when the whole call is over.
      return { file, names, check: ledger.expectCopy(at(file), () => isDone || (paths.length === 1 && isMaking())) };
    });
    await this.#window.call(action, paths);
    isDone = true;
    const notices = await this.#readNotices();
    // For three paths the notice must start with "Compressed 3 items"; for a single one no number
    // is expected.
    const count = paths.length === 1 ? "" : `${paths.length} items`;
    const success = `${action === "compress" ? "Compressed" : "Duplicate created"} ${count}`;
    // Without the notice of success nothing was promised, so the copies are not checked.
    if (!notices.some((notice) => notice.startsWith(success))) return;
    for (const { file, names, check } of expected) {
      // Cuts at the first dot that has a character before it: "notes.txt" gives "notes", while a
      // name like ".env" stays whole.
      const [base = ""] = nameOf(file).split(/(?<=.)\./);
      const made = namesBeside(file).filter((name) => !names.includes(name) && name.startsWith(base));
      // A packed copy is read from the archive itself, any other through the ledger.
      const texts = made.flatMap((name) => {
        const copy = at(`${path.dirname(file)}/${name}`);
        return [...((name.endsWith(".tar.gz") ? readArchive(copy)?.texts : ledger.idsAt(copy)) ?? [])];
      });
      // Somebody may have moved it on already.
      if (made.length === 0) continue;
      check(`${made.join(" ")} of ${short(file)}`, new Set(texts));
    }
  }

  async #extract(shown: Entry[]): Promise<void> {
    const { ledger, at, short } = this.#tree;
    const archive = this.#pick(shown.filter(({ name }) => name.endsWith(".tar.gz")))?.path;
    const target = this.#tree.directory(this.#random);
    if (!archive) return;
    const { names } = readArchive(at(archive)) ?? {};
    if (!names) return;
    const folder = ledger.resolve(at(`${target}/.`));
    // Tar writes folders with a slash at the end; without it the names match the paths that the
    // filter below compares.
    const places = new Set(names.map((name) => path.join(folder, name.replace(/\/$/, ""))));
    this.#note(`extracts ${short(archive)} to ${short(target)}`, at(target));
    // "Existing files with the same name will be overwritten after extraction"
    const end = ledger.give([...places], { only: (file) => places.has(file), isOpen: true });
    await this.#window.call("extract", archive, target, { overwrite: true });
    await this.#endWhenDone(end);
  }

  async #edit(files: Entry[]): Promise<void> {
    const { ledger, at, short } = this.#tree;
    const file = this.#pick(files)?.path;
    let content = file && (await this.#window.call<string | undefined>("openDocument", file));
    // An empty document is still edited; only undefined means that none was opened.
    if (!file || content === undefined) return;
    // Up to 39 ms in which others may change the file and cause a conflict on saving.
    await sleep(this.#random(40));
    for (let attempt = 0; attempt < 3; attempt++) {
      // Each attempt has a text of its own, so the ledger can tell which one arrived.
      const { id, text } = this.#tree.newText(this.name);
      this.#note(`saves ${short(file)} with ${id}`, at(file));
      const { isSaved, hasChanged } = await this.#window.call<{ isSaved: boolean; hasChanged: boolean }>(
        "saveDocument",
        file,
        content + text,
      );
      if (isSaved) return ledger.wrote(at(file), id);
      // Not saved, and not because of somebody's change: he gives up.
      if (!hasChanged) return;
      if (this.#random(2)) {
        this.#note(`overwrites ${short(file)} with ${id}`, at(file));
        // He has seen what is in content, so that must survive; what others have added since may
        // go. The new text counts as written only if the overwrite succeeds, and the permission
        // ends either way.
        const end = ledger.give([at(file)], { kept: new Set(textsIn(content).ids), isOpen: true });
        if (await this.#window.call<boolean>("overwriteDocument", file)) ledger.wrote(at(file), id);
        return end();
      }
      // The next attempt adds to what the others wrote. After the third he leaves it at that.
      content = (await this.#window.call<string | undefined>("reloadDocument", file)) ?? "";
    }
  }

  async #upload(directory: string): Promise<void> {
    const { local, at, short } = this.#tree;
    // Both picks can be a.txt, and the set then leaves a single upload.
    const names = new Set([this.#pick(["notes.txt", "a.txt"]), this.#pick(["a.txt", "site", "photos"])]);
    const places = Array.from(names, (name) => at(`${directory}/${name}`));
    this.#note(`uploads ${[...names].join(" ")} to ${short(directory)}`, ...places);
    this.#answers.transfer = this.#answerTransfer;
    const files = Array.from(names, (name) => `${local}/out/${name}`);
    this.#inBackground(this.#window.call("upload", files, directory));
  }

  async #download(paths: string[]): Promise<void> {
    const { local, at, downloads } = this.#tree;
    const isPacked = this.#random(3) === 0;
    const targets = paths.map((file) => `${local}/in/${nameOf(file)}`);
    // A conflict names only the local target; #answerTransfer finds the server's file through this
    // map.
    for (const [index, target] of targets.entries()) this.#sources.set(target, paths[index] ?? "");
    this.#note(`downloads ${isPacked ? "packed " : ""}${this.#shorten(paths)}`, ...paths.map(at), ...targets);
    this.#answers.transfer = this.#answerTransfer;
    // Has to be known before the download starts to write.
    if (isPacked) this.#tree.ledger.packs(targets);
    // Shared by all people, so that an answer can see whether somebody else is downloading to the
    // same target. The same array is taken out again when the call settles, even on failure.
    downloads.add(targets);
    this.#inBackground(this.#window.call("download", paths, isPacked).finally(() => downloads.delete(targets)));
  }

  #answerTransfer = ({ conflict }: { conflict?: TransferConflict }) => {
    // A question without a conflict is simply agreed to.
    if (!conflict) return true;
    const { ledger, local, at, short, downloads } = this.#tree;
    const { kind, isDirectory, targetPath, isPacked } = conflict;
    const policies: (ConflictPolicy | "cancel")[] = isDirectory
      ? ["overwrite", "incremental", "mirror", "skip"]
      : ["overwrite", "overwrite", "skip", "cancel"];
    const action = this.#pick(policies) ?? "cancel";
    const isUpload = kind === "upload";
    const target = ledger.resolve(isUpload ? at(targetPath) : targetPath);
    this.#note(`answers ${action} for ${short(targetPath)}`, target);
    // A packed download moves the old folder to the trash, and so does a mirror with files that the server lacks.
    if (action === "skip" || action === "cancel" || isPacked) return { action };
    // Files of the source are mapped onto the target by cutting off this prefix: for an upload of
    // site, out/site/photos/file1 stands for photos/file1 below the target. Files that only the
    // target has are not included.
    const source = isUpload ? `${local}/out/${nameOf(targetPath)}` : at(this.#sources.get(targetPath) ?? "");
    // Also what lies behind a link that stands for one of the folders.
    const replaced = isDirectory ? filesIn(source).map((file) => target + file.slice(source.length)) : [target];
    // Of a folder he has agreed to all names, with what they hold when their turn comes, and of a file to what another
    // download will have brought.
    const isAwaited =
      downloads
        .values()
        .filter((targets) => targets.includes(targetPath))
        .toArray().length > 1;
    // Closed by finish(), since the transfer goes on long after the answer. The running download
    // counts itself, so more than one with this target means that another is writing there too.
    this.#endings.push(ledger.give(replaced, { isOpen: isDirectory || isAwaited }));
    // An upload that mirrors also removes what the source lacks, so the whole target is given up
    // and not just the matching names.
    if (isUpload && action === "mirror") this.#endings.push(ledger.give([target], { isOpen: true }));
    return { action };
  };

  /** Pauses, continues or repeats a transfer of the list. */
  async #useTransfer(): Promise<void> {
    const { at, short } = this.#tree;
    const rows = await this.#window.call<TransferItem[]>("transfers");
    const row = this.#pick(rows.filter(({ hidden }) => !hidden));
    if (!row) return;
    const isRunning = row.status === "transferring" || row.status === "queued";
    // Running or queued rows are paused; others continue where they can, or start again.
    const action = isRunning ? "pause" : row.canResume ? "resume" : "retry";
    this.#note(`chooses ${action} for ${row.direction} of ${short(row.remotePath)}`, at(row.remotePath), row.localPath);
    this.#inBackground(this.#window.call("transferAction", row.id, action));
  }

  async #retryAll(): Promise<void> {
    this.#note("retries all failed transfers", `${this.#tree.local}/in`);
    this.#inBackground(this.#window.call("retryAllFailed"));
  }

  #inBackground(work: Promise<unknown>): void {
    // The callback runs later than the assignment, even for a settled promise, so it can refer to
    // transfer itself.
    const transfer = work.finally(() => this.#transfers.delete(transfer));
    this.#transfers.add(transfer);
  }

  async #editLocally(): Promise<void> {
    const { local, ledger, newText, short } = this.#tree;
    // From here to the note nothing is awaited, so no other person in this process can come
    // between the look at the file and the entry in the ledger.
    const files = fs.readdirSync(`${local}/in`, { withFileTypes: true }).filter((entry) => entry.isFile());
    const names = files.map(({ name }) => name).filter((name) => !isStaging(name));
    // Sorted, since the order of a directory listing is not fixed and would change the choice.
    // Names already there and in NAMES count twice: with notes.txt and file1 present, notes.txt
    // has 2 of 10 chances.
    const file = `${local}/in/${this.#pick([...names.sort(), ...NAMES])}`;
    // A download may have put a folder there. A missing file is fine, as the append creates it.
    if (fs.statSync(file, { throwIfNoEntry: false })?.isDirectory()) return;
    const { id, text } = newText(this.name);
    fs.appendFileSync(file, text);
    ledger.wrote(file, id);
    this.#note(`writes ${id} into ${short(file)}`, file);
  }
}
