import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveCwdFromCommand } from "./cd-commands.ts";

const HOME = "/home/deploy";

for (const [typed, directory] of [
  ["cd", HOME],
  ["deploy@web-01:/srv/app$ cd", HOME],
  ["[root@web-01 app]# cd /etc", "/etc"],
  ["cd ../logs", "/srv/logs"],
  ["cd ~/src", `${HOME}/src`],
  ["cd ../../../..", "/"],
  ["cd -- /opt", "/opt"],
  ["cd 'my dir'", "/srv/app/my dir"],
  ['cd "my dir"/', undefined],
  ["cd my\\ dir", "/srv/app/my dir"],
  ["cd a && cd b", "/srv/app/a/b"],
  ["cd /a && cd b; cd 'my dir'", "/a/b/my dir"],
  ["cd /missing || cd /there", "/there"],
  ["cd\nls", HOME],
  ["cd $HOME; cd /opt", "/opt"],
  ["cd $X", undefined],
  ["cd -", undefined],
  ["cd ~bob", undefined],
  ["cd {a,b}", undefined],
  ["cd a b", undefined],
  ["cd /tmp | cat", undefined],
  ["echo cd /tmp", undefined],
  ["cdrecord /tmp", undefined],
] as const) {
  test(`typed in /srv/app, ${JSON.stringify(typed)} leads to ${directory ?? "no other directory"}`, () => {
    assert.equal(resolveCwdFromCommand("/srv/app", HOME, typed), directory);
  });
}
