import { closeSync, existsSync, openSync, readSync } from "node:fs";
import path from "node:path";

/** Systems that keep their locales elsewhere, or need none, do not have this folder. */
const LOCALES = "/usr/lib/locale";
const ARCHIVE = path.join(LOCALES, "locale-archive");
const ARCHIVE_HEADER_LENGTH = 56;

/**
 * Returns the environment with a locale that knows all characters. Without one, many programs refuse our texts, and
 * cannot read file names with other characters than ASCII: the browser even ends. The language stays as it is.
 */
export function withUtf8(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG, ...others } = environment;
  const language = LC_ALL || LANG;
  const categories = Object.keys(others).filter((name) => name.startsWith("LC_"));
  const named = LC_ALL ? [LC_ALL] : [LC_CTYPE, LANG, ...categories.map((name) => others[name])];
  // A single one that is missing makes programs ignore the others as well.
  if (!named.every((name) => !name || isInstalled(name))) {
    return { ...environment, LC_ALL: "C.UTF-8", LANGUAGE: environment.LANGUAGE || language };
  }
  if (/utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || "")) return environment;
  return { ...others, ...(language && { LANG: language }), LC_CTYPE: "C.UTF-8" };
}

/** Looks for the files itself, because starting the program `locale` would delay the browser. */
function isInstalled(name: string): boolean {
  if (/^(C|POSIX)(\.|$)/.test(name) || !existsSync(LOCALES)) return true;
  const characterSet = (text: string) => text.toLowerCase().replace(/[^a-z\d.]/g, "");
  const asInstalled = name.replace(/\.[^@]+/, characterSet);
  return [name, asInstalled].some((spelling) => existsSync(path.join(LOCALES, spelling))) || isArchived(asInstalled);
}

function isArchived(name: string): boolean {
  let archive: number | undefined;
  try {
    archive = openSync(ARCHIVE, "r");
    const header = Buffer.alloc(ARCHIVE_HEADER_LENGTH);
    readSync(archive, header, 0, header.length, 0);
    const names = Buffer.alloc(header.readUInt32LE(24));
    readSync(archive, names, 0, names.length, header.readUInt32LE(20));
    return names.toString("latin1").split("\0").includes(name);
  } catch {
    return false; // there is no archive
  } finally {
    if (archive !== undefined) closeSync(archive);
  }
}
