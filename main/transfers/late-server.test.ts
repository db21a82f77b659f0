/*
 * Checks that an upload leaves no stray file when the server carries out a request only after the
 * link was lost. Small files in the server's home directory act as switches: one named "hold" arms
 * the delay, "held" shows that a request is waiting, and removing or renaming it lets the request
 * go on. The tests cut the link in between, finish or cancel the upload, release the request and
 * then look at the target folder.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import fs from "node:fs";
import { after, test } from "node:test";
import { startSshServer } from "../../tests/support/ssh-server.ts";
import { createPlaces, namesIn, startTransferCore } from "../../tests/support/transfers.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const core = await startTransferCore({ after });

/** Opens a file with the flags in the name of ~/hold-… only when ~/held is gone, and then leaves ~/done. */
const LATE_SFTP_SERVER = `#!/usr/bin/perl
$SIG{PIPE} = 'IGNORE';
chdir $ENV{HOME};
open(my $server, '|-', '/usr/lib/openssh/sftp-server') or die;
sub take {
  my ($length, $bytes) = (shift, '');
  while (length $bytes < $length) {
    next if sysread(STDIN, $bytes, $length - length $bytes, length $bytes);
    close $server;
    rename('late', 'done') if $late;
    exit;
  }
  return $bytes;
}
while (1) {
  my $length = take(4);
  my $packet = take(unpack 'N', $length);
  my ($path, $flags) = ord $packet == 3 ? unpack('x5 N/a N', $packet) : ();
  if ($flags && rename("hold-$flags", 'held')) {
    $late = 1;
    select(undef, undef, undef, 0.01) while -e 'held';
  }
  syswrite $server, $length . $packet;
}
`;
/** How the first opening of a new file asks, and how those on further channels do. */
const [FIRST, FURTHER] = [0x02 | 0x08 | 0x10, 0x02 | 0x08];

for (const [opening, end] of [
  [FIRST, "ends"],
  [FURTHER, "is cancelled"],
  [FURTHER, "is resumed"],
] as const) {
  const what = opening === FIRST ? "first" : "on a further channel";
  test(`a file that a server opens ${what} long after the link was lost goes when the upload ${end}`, async (t) => {
    const program = `${core.server.directory}/late-sftp`;
    fs.writeFileSync(program, LATE_SFTP_SERVER, { mode: 0o755 });
    const server = await startSshServer(t, { config: [`Subsystem sftp ${program}`] });
    const window = await core.openWindow(t, server.connection());
    const places = createPlaces(server, { item: randomBytes(6_000_000) });
    // The flags appear in decimal in the name: hold-26 delays the first opening, hold-10 one on a
    // further channel. The program renames the file when it meets such a request, so only one is
    // held.
    fs.writeFileSync(`${server.home}/hold-${opening}`, "");
    const upload = window.start("upload", places);
    await waitUntil(() => fs.existsSync(`${server.home}/held`));
    // A further channel is held while the first one works, so bytes can still move before the link
    // is cut.
    if (opening === FURTHER) await upload.moved();
    await window.loseLink(server);
    assert.partialDeepStrictEqual(await upload.result, { ok: false, disconnected: true });
    if (end === "is cancelled") await upload.cancel();
    if (end === "is resumed") assert.deepEqual(await upload.resume(), { ok: true });
    // Ends the waiting and leaves the file that the program renames to "done" once its input has
    // ended and the real SFTP server has exited. So the late opening is over before the folder is
    // checked; an earlier look could find it empty too soon.
    fs.renameSync(`${server.home}/held`, `${server.home}/late`);
    await waitUntil(() => fs.existsSync(`${server.home}/done`));
    await waitUntil(() => namesIn(places.targetDir).join() === (end === "is resumed" ? "item" : ""));
  });
}

test("a command that a server runs only after the upload has ended creates no file anew", async (t) => {
  const { server } = core;
  const window = await core.openWindow(t);
  const places = createPlaces(server, { item: "new" }, { item: "old" });
  execFileSync("setfacl", ["-m", "u:daemon:r", places.to]);
  // Only the first call finds ~/hold and waits; the one made by the resumed upload passes straight
  // through. ~/copied appears after the late copy has finished.
  const lateOnce = `#!/bin/sh
if mv ~/hold ~/held; then while [ -e ~/held ]; do sleep 0.05; done; late=1; fi
/bin/cp "$@"
[ -z "$late" ] || touch ~/copied`;
  fs.writeFileSync(`${server.home}/cp`, lateOnce, { mode: 0o755 });
  fs.writeFileSync(`${server.home}/hold`, "");
  // Puts the home directory first, so that a plain "cp" finds the script. The script calls /bin/cp
  // by its full path and thus not itself.
  fs.appendFileSync(`${server.home}/.bashrc`, "PATH=~:$PATH\n");
  const upload = window.start("upload", places);
  await waitUntil(() => fs.existsSync(`${server.home}/held`));
  await window.loseLink(server);
  assert.partialDeepStrictEqual(await upload.result, { ok: false, disconnected: true });
  assert.deepEqual(await upload.resume(), { ok: true });
  fs.rmSync(`${server.home}/held`);
  await waitUntil(() => fs.existsSync(`${server.home}/copied`));
  assert.deepEqual(namesIn(places.targetDir), ["item"]);
});
