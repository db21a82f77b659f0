import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path/posix";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { decodeNames, encodeNames, readableNames } from "../../bridge/remote-names.ts";
import type { openBridgedPage } from "./bridged-page.ts";
import { ThreadWindow } from "./page-thread/window.ts";
import type { SshServer } from "./ssh-server.ts";
import { waitUntil } from "./wait.ts";

export const FILE_ACTIONS = [
  "move",
  "moveToAnotherDisk",
  "copyOver",
  "uploadOver",
  "download",
  "editAndSave",
  "delete",
] as const;
export type FileAction = (typeof FILE_ACTIONS)[number];

/** How a folder comes to another place. */
export const WAYS = ["copy", "duplicate", "moveToDisk", "upload", "download", "downloadPacked"] as const;

/** What somebody works with: a file or a folder on a server. */
export interface Item {
  path: string;
  /** Something writes to it all the time, so no two looks at it are the same. */
  isBusy?: boolean;
}

/** Somebody at the file panel and the terminal of his own window, who answers "Overwrite" once. */
export class OrdinaryUser {
  readonly #server: SshServer;
  readonly #window: ThreadWindow;
  readonly #local: string;
  #password: string | undefined;
  #questions: string[] = [];

  constructor(server: SshServer, page: ReturnType<typeof openBridgedPage>, local: string) {
    this.#server = server;
    this.#local = mkdtempSync(path.join(local, "user-"));
    this.#window = new ThreadWindow("./file-panel.ts", page, (question, args) => this.#answer(question, args));
  }

  close = (): Promise<void> => this.#window.close();

  /** The password is what he types if he is asked for it. */
  async logIn(connection: ConnectionConfig, password?: string): Promise<void> {
    this.#password = password;
    await this.#window.call("start", connection);
    assert.ok(this.#questions.length <= 1, `He was asked ${this.#questions.length} times: ${this.#questions}`);
  }

  async useTerminal(): Promise<void> {
    await this.#window.call("type", "echo $((123 * 457))\n");
    // Only the server's shell can work this out.
    await waitUntil(async () => (await this.#window.call<string>("printed")).includes("56211"));
  }

  /** Does one thing with the item. What the program says about it stands in the error if it goes wrong. */
  async do(action: FileAction, item: Item): Promise<void> {
    this.#questions = [];
    await this.#window.call("notices");
    try {
      await this.#window.call("list", path.dirname(item.path));
      await this[action](item);
      assert.ok(this.#questions.length <= 1, "He was asked more than once");
    } catch (error) {
      const said = [...this.#questions, ...(await this.#window.call<string[]>("notices"))].join("\n");
      throw new Error(`${(error as Error).message}\nThe program said:\n${said}`, { cause: error });
    }
  }

  async delete({ path: file }: Item): Promise<void> {
    await this.#window.call("delete", [file]);
    this.#isGone(file);
  }

  move = (item: Item): Promise<void> => this.#moveTo(mkdtempSync(`${path.dirname(item.path)}-moved-`), item);

  async moveToAnotherDisk(item: Item): Promise<void> {
    const disk = mkdtempSync(`${path.dirname(item.path)}-disk-`);
    this.#server.runInside('mount -t tmpfs -o mode=777 disk "$1"', disk);
    await this.#moveTo(disk, item);
  }

  async #moveTo(directory: string, { path: file, isBusy }: Item): Promise<void> {
    this.#server.ownByUser(directory);
    const before = this.#look(file);
    await this.#window.call("cut", [file]);
    await this.#window.call("paste", directory);
    this.#holds(path.join(directory, path.basename(file)), before, isBusy);
    // On another disk, what was written meanwhile is only in the old one.
    if (!isBusy) this.#isGone(file);
  }

  async copyOver({ path: file }: Item): Promise<void> {
    const fresh = path.join(mkdtempSync(`${path.dirname(file)}-fresh-`), path.basename(file));
    writeFresh(fresh, this.#look(file));
    this.#server.ownByUser(path.dirname(fresh));
    await this.#window.call("copy", [fresh]);
    await this.#window.call("paste", path.dirname(file));
    this.#holds(file, this.#look(fresh));
  }

  async uploadOver({ path: file }: Item): Promise<void> {
    const fresh = path.join(mkdtempSync(path.join(this.#local, "upload-")), readableNames(path.basename(file)));
    writeFresh(fresh, this.#look(file));
    await this.#window.call("upload", [fresh], path.dirname(file));
    // A folder's other files stay.
    const name = statSync(fresh).isDirectory() ? "/new" : "";
    this.#holds(file + name, look(Buffer.from(fresh + name)));
  }

  async download({ path: file, isBusy }: Item): Promise<void> {
    const before = this.#look(file);
    const directory = mkdtempSync(path.join(this.#local, "download-"));
    await this.#window.call("setDownloadDirectory", directory);
    await this.#window.call("download", [file], false);
    const arrived = path.join(directory, readableNames(path.basename(file)));
    assertHolds(Buffer.from(arrived), before, isBusy);
  }

  /** Has a folder brought to another place, and returns that. */
  async bring(way: (typeof WAYS)[number], folder: string): Promise<string> {
    if (way === "duplicate") {
      await this.#window.call("duplicate", [folder]);
      return this.#server.at(`${folder}_copy`);
    }
    if (way === "download" || way === "downloadPacked") {
      const directory = mkdtempSync(path.join(this.#local, "download-"));
      await this.#window.call("setDownloadDirectory", directory);
      await this.#window.call("download", [folder], way === "downloadPacked");
      return path.join(directory, path.basename(folder));
    }
    const directory = mkdtempSync(`${folder}-${way}-`);
    if (way === "moveToDisk") this.#server.runInside('mount -t tmpfs -o mode=777 disk "$1"', directory);
    this.#server.ownByUser(directory);
    if (way === "upload") await this.#window.call("upload", [folder], directory);
    else {
      await this.#window.call(way === "copy" ? "copy" : "cut", [folder]);
      await this.#window.call("paste", directory);
    }
    return this.#server.at(path.join(directory, path.basename(folder)));
  }

  async editAndSave({ path: file }: Item): Promise<void> {
    const { owner } = this.#look(file);
    const content = await this.#window.call<string | undefined>("openDocument", file);
    assert.ok(content !== undefined, "The file does not open");
    const { isSaved } = await this.#window.call<{ isSaved: boolean }>("saveDocument", file, `${content}edited`);
    if (!isSaved) assert.ok(await this.#window.call("overwriteDocument", file), "The file is not saved");
    assert.match(readFileSync(this.#at(file), "utf8"), /edited/);
    assert.equal(this.#look(file).owner, owner);
  }

  #answer(question: string, args: unknown[]): unknown {
    if (question === "confirm") return true;
    if (question === "password") {
      this.#questions.push(args[0] ? "Incorrect password" : "Password?");
      return this.#questions.length > 1 ? undefined : this.#password;
    }
    this.#questions.push(`${question} ${JSON.stringify(args)}`);
    if (question === "login") return (args[0] as unknown[]).map(() => this.#password);
    return { action: this.#questions.length > 1 ? "cancel" : "overwrite", appliesToAll: false };
  }

  #at = (file: string): Buffer => Buffer.from(encodeNames(this.#server.at(file)));

  #look = (file: string) => look(this.#at(file));

  #isGone = (file: string) => assert.equal(existsSync(this.#at(file)), false, `${file} is still there`);

  #holds = (file: string, expected: Content, isBusy?: boolean) => assertHolds(this.#at(file), expected, isBusy);
}

interface Content {
  isFolder: boolean;
  size: number;
  /** With the permissions. */
  owner: string;
  /** Of every file, with its name below the folder as people read it. */
  sums: string[];
}

function look(file: Buffer): Content {
  const stats = statSync(file);
  const { size, uid, gid, mode } = stats;
  const owner = `${uid}:${gid} ${mode.toString(8)}`;
  return { isFolder: stats.isDirectory(), size, owner, sums: sumsOf(file) };
}

function sumsOf(file: Buffer): string[] {
  if (!statSync(file).isDirectory()) return [createHash("md5").update(readFileSync(file)).digest("hex")];
  return readdirSync(file, { encoding: "buffer" })
    .flatMap((name) => {
      const shownName = readableNames(decodeNames(name));
      return sumsOf(Buffer.concat([file, Buffer.from("/"), name])).map((sum) => `${shownName}/${sum}`);
    })
    .sort();
}

function assertHolds(file: Buffer, expected: Content, isBusy = false): void {
  assert.ok(existsSync(file), `${file} is missing`);
  if (isBusy) assert.ok(statSync(file).size >= expected.size, `${file} is shorter than it was`);
  else assert.deepEqual(look(file).sums, expected.sums);
}

/** Something else of the same kind, to take its place. */
function writeFresh(file: string, { isFolder }: Content): void {
  if (isFolder) mkdirSync(file);
  writeFileSync(Buffer.from(encodeNames(isFolder ? `${file}/new` : file)), "fresh");
}
