import { mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { SshServer } from "./ssh-server.ts";

/** A file's content, or "-> target" for a link, by relative path. A path that ends in "/" is an empty directory. */
export type Tree = Record<string, string>;

/** A name that breaks out of every careless command, and creates the file "hacked" if it does. */
export const HOSTILE_NAME = '-it\'s "$(touch hacked)" `touch hacked`;\n文件 *';

/** Fills a new directory in the user's home, and gives its path. */
export function writeTree(server: SshServer, name: string, tree: Tree): string {
  const root = path.join(server.home, name);
  mkdirSync(root);
  for (const [relative, content] of Object.entries(tree)) {
    const file = path.join(root, relative);
    mkdirSync(relative.endsWith("/") ? file : path.dirname(file), { recursive: true });
    if (content.startsWith("-> ")) symlinkSync(content.slice(3), file);
    else if (!relative.endsWith("/")) writeFileSync(file, content);
  }
  server.ownByUser(root);
  return root;
}

export function readTree(root: string): Tree {
  const tree: Tree = {};
  for (const entry of readdirSync(root, { withFileTypes: true })) {
    const file = path.join(root, entry.name);
    if (entry.isSymbolicLink()) tree[entry.name] = `-> ${readlinkSync(file)}`;
    else if (!entry.isDirectory()) tree[entry.name] = readFileSync(file, "utf8");
    else {
      const inside = Object.entries(readTree(file));
      if (inside.length === 0) tree[`${entry.name}/`] = "";
      for (const [relative, content] of inside) tree[`${entry.name}/${relative}`] = content;
    }
  }
  return tree;
}
